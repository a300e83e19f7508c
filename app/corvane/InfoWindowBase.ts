import { after } from 'toolkit/aspect'
import Control, { controlOf } from 'toolkit/Control'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import showMarkup from 'toolkit/showMarkup'
import _EventedWidget from './controls/_EventedWidget'
import type Point from './geometry/Point'
import type ScreenPoint from './geometry/ScreenPoint'
import type CorvaneMap from './map'

/** What a title or a content may be; text is read as markup and cleaned. */
export type Placeable = string | number | Node | Control | null | undefined

/**
 * Base of the map's pop-up windows: the window's place on the map and what stands in it. While it shows, it
 * goes along with the map.
 */
export default abstract class InfoWindowBase extends _EventedWidget {
  override readonly declaredClass: string = 'corvane.InfoWindowBase'
  map: CorvaneMap | null = null
  isShowing = false
  /** The side of its point on which the window stands. */
  anchor = 'upperright'
  /** Where it stands: in pixels of the map, and on the map unless it was shown at a pixel. */
  coords: ScreenPoint | null = null
  mapCoords: Point | null = null
  #following: Handle | null = null

  /** Shows the window at a point of the map, or at a pixel of it. */
  abstract show(point: Point | ScreenPoint, anchor?: string | null, quiet?: boolean): void
  abstract hide(ignored?: unknown, quiet?: boolean): void
  abstract setTitle(title: Placeable): this
  abstract setContent(content: Placeable): this
  /** Moves the window to a pixel, or with `isDelta` by that much from where it was put last. */
  abstract move(point: { x: number; y: number }, isDelta?: boolean): void
  override resize(_width?: number, _height?: number): void {}

  setMap(map: CorvaneMap): void {
    this.map = map
  }

  unsetMap(_map?: CorvaneMap): void {
    this.__unregisterMapListeners()
    this.map = null
  }

  /** Puts text, markup, an element or a control into an element. */
  place(value: Placeable, parent: HTMLElement): void {
    if (value instanceof Control) parent.append(value.domNode)
    else if (value instanceof Node) parent.append(value)
    else showMarkup(parent, value)
  }

  /** Replaces what stands in a part of the template, and starts its controls when the window shows. */
  __setValue(part: string, value: Placeable): void {
    const element = (this as unknown as Record<string, HTMLElement>)[part]
    if (!element) return
    this.destroyControls(element)
    this.place(value, element)
    if (this.isShowing) this.startControls(element)
  }

  /** Takes the keyboard to the window; Escape brings it back to the map. */
  focus(): void {
    this.domNode.tabIndex = -1
    this.domNode.focus({ preventScroll: true })
  }

  /** The keyboard goes back to the map. */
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

  /** From now on the window goes along with the map; while the map zooms it can't be seen. */
  __registerMapListeners(): void {
    this.__unregisterMapListeners()
    const { map, domNode } = this
    if (!map) return
    const placeAgain = () => this.mapCoords && this.show(this.mapCoords, this.anchor, true)
    this.#following = handles(
      // A map that makes room for what came over it tells of that at the end.
      after(map, 'coverChanged', () => map.isMoving || placeAgain()),
      map.on('pan', ({ delta }) => this.move(delta, true)),
      map.on('zoom-start', () => (domNode.style.visibility = 'hidden')),
      map.on('extent-change', ({ delta }) => {
        domNode.style.visibility = ''
        if (this.mapCoords) placeAgain()
        else if (delta && this.coords) this.move(this.coords.offset(delta.x, delta.y))
      }),
      { remove: () => (domNode.style.visibility = '') },
    )
  }

  __unregisterMapListeners(): void {
    this.#following?.remove()
    this.#following = null
  }

  override destroy(): void {
    this.__unregisterMapListeners()
    super.destroy()
  }
}

function controlsIn(parent: HTMLElement): Control[] {
  return [...parent.querySelectorAll('*')].flatMap((element) => controlOf(element) ?? [])
}
