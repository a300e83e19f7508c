import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import make from 'toolkit/make'
import type CorvaneMap from '../../map'
import type { MapPointerEvent } from '../../map/events'
import jsapi from '../../nls/jsapi'
import '../../css/editTools.css'

/** Milliseconds that a finger rests on a vertex to ask for the menu. */
const patience = 500

interface MenuHost<T> {
  vertexAt(event: MapPointerEvent): T | null
  canDelete(vertex: T): boolean
  delete(vertex: T): void
}

/** Offers to delete the vertex that the right mouse button, or a resting finger, is on. */
export default class DeleteMenu<T> {
  #menu: HTMLElement | null = null
  #handle: Handle
  #open: Handle | null = null
  #timer = 0

  constructor(
    private map: CorvaneMap,
    private host: MenuHost<T>,
  ) {
    this.#handle = listen(map.root, 'contextmenu', (event) => {
      const record = map.navigationManager._processTouchEvent(event as PointerEvent)
      const vertex = record && host.vertexAt(record)
      if (!vertex) return
      event.preventDefault()
      this.open(vertex, record)
    })
  }

  destroy(): void {
    this.close()
    this.#handle.remove()
  }

  /** Unless the finger moves or lets go before. */
  openSoon(vertex: T, event: MapPointerEvent): void {
    this.cancel()
    this.#timer = window.setTimeout(() => this.open(vertex, event), patience)
  }

  cancel(): void {
    clearTimeout(this.#timer)
  }

  open(vertex: T, { screenPoint: { x, y } }: MapPointerEvent): void {
    this.close()
    const { map, host } = this
    const item = make('button', 'vertexDeleteIcon', {
      type: 'button',
      role: 'menuitem',
      textContent: jsapi.toolbars.edit.deleteLabel,
      disabled: !host.canDelete(vertex),
    })
    const menu = make('div', 'corvaneVertexMenu', { role: 'menu', tabIndex: -1 })
    menu.append(item)
    map.root.append(menu)
    const left = Math.max(0, Math.min(x + 8, map.width - menu.offsetWidth))
    const top = y + 16 + menu.offsetHeight < map.height ? y + 16 : y - 16 - menu.offsetHeight
    menu.style.translate = `${left}px ${top}px`
    this.#menu = menu
    this.#open = handles(
      listen(item, 'click', () => {
        this.close()
        host.delete(vertex)
      }),
      listen(menu, 'keydown', ({ key }) => (key === 'Escape' || key === 'Tab') && this.close()),
      listen(window, 'pointerdown', ({ target }) => menu.contains(target as Node) || this.close()),
    )
    ;(item.disabled ? menu : item).focus()
  }

  close(): void {
    this.cancel()
    if (!this.#menu) return
    this.#open?.remove()
    const hadFocus = this.#menu.contains(document.activeElement)
    this.#menu.remove()
    this.#menu = null
    if (hadFocus) this.map.root.querySelector<HTMLElement>('[role="application"]')?.focus()
  }
}
