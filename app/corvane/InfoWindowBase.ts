import { after } from 'toolkit/aspect'
import Control, { controlOf } from 'toolkit/Control'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import showMarkup from 'toolkit/showMarkup'
import _EventedWidget from './controls/_EventedWidget'
import type Point from './geometry/Point'
import type ScreenPoint from './geometry/ScreenPoint'
import type CorvaneMap from './map'

/** A possible title or content. Text is treated as markup, and sanitized. */
export type WindowContent = string | number | Node | Control | null | undefined

/** Base class of the map's pop-ups: their position on the map, and their content. An open pop-up moves with the map. */
export default abstract class InfoWindowBase extends _EventedWidget {
  override readonly declaredClass: string = 'corvane.InfoWindowBase'
  map: CorvaneMap | null = null
  isShowing = false
  /** The side of the point where the window appears. */
  anchor = 'upperright'
  /** The window's point in pixels of the map. `mapCoords` is also set, unless the window was opened at a pixel. */
  coords: ScreenPoint | null = null
  mapCoords: Point | null = null
  #mapListeners: Handle | null = null

  /** Opens the window at a point or pixel of the map. */
  abstract show(point: Point | ScreenPoint, anchor?: string | null, quiet?: boolean): void
  abstract hide(ignored?: unknown, quiet?: boolean): void
  abstract setTitle(title: WindowContent): this
  abstract setContent(content: WindowContent): this
  /** Moves the window to a pixel, or with `isDelta` by this much from where it was last placed. */
  abstract move(point: { x: number; y: number }, isDelta?: boolean): void
  override resize(_width?: number, _height?: number): void {}

  setMap(map: CorvaneMap): void {
    this.map = map
  }

  unsetMap(_map?: CorvaneMap): void {
    this.__unregisterMapListeners()
    this.map = null
  }

  /** Adds text, markup, an element, or a control to an element. */
  place(value: WindowContent, parent: HTMLElement): void {
    if (value instanceof Control) parent.append(value.domNode)
    else if (value instanceof Node) parent.append(value)
    else showMarkup(parent, value)
  }

  /** Replaces the content of a part of the template, and starts its controls if the window is open. */
  __setValue(part: string, value: WindowContent): void {
    const element = (this as unknown as Record<string, HTMLElement>)[part]
    if (!element) return
    this.destroyControls(element)
    this.place(value, element)
    if (this.isShowing) this.startControls(element)
  }

  /** Moves the keyboard focus to the window. Escape returns it to the map. */
  focus(): void {
    this.domNode.tabIndex = -1
    this.domNode.focus({ preventScroll: true })
  }

  /** Returns the keyboard focus to the map. */
  protected focusMap(map = this.map): void {
    map?.surface.focus({ preventScroll: true })
  }

  protected startControls(parent: HTMLElement): void {
    for (const control of controlsIn(parent)) if (!control.started) control.startup()
  }

  protected destroyControls(parent: HTMLElement): void {
    for (const control of controlsIn(parent)) control.destroy()
    showMarkup(parent, '')
  }

  /** From now on, the window moves with the map. It is hidden while the map zooms. */
  __registerMapListeners(): void {
    this.__unregisterMapListeners()
    const { map, domNode } = this
    if (!map) return
    const updatePosition = () => this.mapCoords && this.show(this.mapCoords, this.anchor, true)
    this.#mapListeners = handles(
      // If the map moves to make room for a panel, "extent-change" follows at the end.
      after(map, 'coverChanged', () => map.isMoving || updatePosition()),
      map.on('pan', ({ delta }) => this.move(delta, true)),
      map.on('zoom-start', () => (domNode.style.visibility = 'hidden')),
      map.on('extent-change', ({ delta }) => {
        domNode.style.visibility = ''
        if (this.mapCoords) updatePosition()
        else if (delta && this.coords) this.move(this.coords.offset(delta.x, delta.y))
      }),
      { remove: () => (domNode.style.visibility = '') },
    )
  }

  __unregisterMapListeners(): void {
    this.#mapListeners?.remove()
    this.#mapListeners = null
  }

  override destroy(): void {
    this.__unregisterMapListeners()
    super.destroy()
  }
}

function controlsIn(parent: HTMLElement): Control[] {
  return [...parent.querySelectorAll('*')].flatMap((element) => controlOf(element) ?? [])
}
