import type Handle from 'toolkit/Handle'
import { listen } from 'toolkit/Handle'
import { positionNextTo } from 'toolkit/keepNextTo'
import Menu from 'toolkit/Menu'
import make from 'toolkit/make'
import type CorvaneMap from '../../map'
import type { MapPointerEvent } from '../../map/events'
import jsapi from '../../nls/jsapi'
import '../../css/editTools.css'

/** Milliseconds that a finger has to press on a vertex to open the menu. */
const longPressTime = 500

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
      const mapEvent = map.navigationManager._processTouchEvent(event as PointerEvent)
      const vertex = mapEvent && host.vertexAt(mapEvent)
      if (!vertex) return
      event.preventDefault()
      this.open(vertex, mapEvent)
    })
  }

  destroy(): void {
    this.close()
    this.#handle.remove()
  }

  /** Opens the menu after a long press, unless the finger moves or lifts before that. */
  openAfterLongPress(vertex: T, event: MapPointerEvent): void {
    this.cancel()
    this.#timer = window.setTimeout(() => this.open(vertex, event), longPressTime)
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
    const anchor = { left: left + x + 8, right: left + x + 8, top: top + y - 10, bottom: top + y + 10 }
    const menuPosition = positionNextTo(anchor, { width, height }, { width: innerWidth, height: innerHeight })
    Object.assign(style, { left: `${menuPosition.left}px`, top: `${menuPosition.top}px` })
  }

  close(): void {
    this.cancel()
    this.#menu?.destroy()
    this.#menu = null
  }
}
