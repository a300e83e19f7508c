import type Handle from 'toolkit/Handle'
import { listen } from 'toolkit/Handle'
import Menu from 'toolkit/Menu'
import make from 'toolkit/make'
import { besideOf } from 'toolkit/stayBeside'
import type CorvaneMap from '../../map'
import type { MapPointerEvent } from '../../map/events'
import jsapi from '../../nls/jsapi'
import '../../css/editTools.css'

/** Milliseconds that a finger has to press on a vertex to open the menu. */
const patience = 500

interface MenuHost<T> {
  vertexAt(event: MapPointerEvent): T | null
  canDelete(vertex: T): boolean
  delete(vertex: T): void
}

/** Offers to delete a vertex after a right click or a long press on it. */
export default class DeleteMenu<T> {
  #menu: Menu | null = null
  #handle: Handle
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

  /** Opens the menu after a long press, unless the finger moves or lifts before that. */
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
    const { deleteLabel } = jsapi.toolbars.edit
    const item = make('button', 'vertexDeleteIcon', {
      type: 'button',
      role: 'menuitem',
      textContent: deleteLabel,
      disabled: !host.canDelete(vertex),
      onclick: () => host.delete(vertex),
    })
    const menu = (this.#menu = new Menu(deleteLabel, { baseClass: 'corvaneVertexMenu' }).placeAt(map.root))
    menu.domNode.append(item)
    // When the menu closes, the focus returns to the map.
    map.root.querySelector<HTMLElement>('[role="application"]')?.focus()
    menu.open()
    const { left, top } = map.root.getBoundingClientRect()
    const { offsetWidth: width, offsetHeight: height, style } = menu.domNode
    const place = { left: left + x + 8, right: left + x + 8, top: top + y - 10, bottom: top + y + 10 }
    const beside = besideOf(place, { width, height }, { width: innerWidth, height: innerHeight })
    Object.assign(style, { left: `${beside.left}px`, top: `${beside.top}px` })
  }

  close(): void {
    this.cancel()
    this.#menu?.destroy()
    this.#menu = null
  }
}
