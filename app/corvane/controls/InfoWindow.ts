/*
 * Shows a framed window with a title, content and a pointer at a point of the map or the screen.
 * Attaching a map puts the window into the map's root and starts it, which sizes it and hides it
 * quietly. From then on show turns a point into screen coordinates, chooses the side to open to
 * and places the frame. The last point is kept as coords, and as mapCoords too if it came from the
 * map, so that resizing, moving or fixing the side can place the window again.
 */
import '../css/icons.css'
import '../css/InfoWindow.css'
import type Point from '../geometry/Point'
import ScreenPoint from '../geometry/ScreenPoint'
import InfoWindowBase, { type WindowContent } from '../InfoWindowBase'
import type CorvaneMap from '../map'
import jsapi from '../nls/jsapi'

/**
 * The backslashes keep the placeholders in the string, which goes to the base class together with
 * the texts. The data-attach-point names must match those that the fields below pass to attached.
 */
const template = `
<div class="corvaneInfoWindow" role="dialog" aria-label="\${NLS_title}">
  <div class="corvaneInfoWindowPlace" data-attach-point="_infowindow">
    <div class="window" data-attach-point="_window">
      <span class="sprite" data-attach-point="_topleft"></span>
      <span class="sprite" data-attach-point="_topright"></span>
      <span class="sprite" data-attach-point="_bottomleft"></span>
      <span class="sprite" data-attach-point="_bottomright"></span>
      <span class="sprite" data-attach-point="_sprite"></span>
      <div class="user" data-attach-point="_user">
        <div class="titlebar" data-attach-point="_titlebar">
          <div class="title" data-attach-point="_title"></div>
          <button type="button" class="hide" data-attach-point="_hide" title="\${NLS_close}" aria-label="\${NLS_close}"><span class="corvaneIcon close"></span></button>
        </div>
        <div class="border" data-attach-point="_border"></div>
        <div class="content" data-attach-point="_content" tabindex="0"></div>
      </div>
    </div>
    <div class="pointer" data-attach-point="_pointer"></div>
  </div>
</div>`

/**
 * These are copied over the fields of the same name, so an option that is present but undefined
 * replaces the default too.
 */
export interface InfoWindowOptions {
  anchor?: string
  fixedAnchor?: string | null
  coords?: ScreenPoint | null
  isContentShowing?: boolean
  isTitleBarShowing?: boolean
  width?: number
  height?: number
  title?: string
}

/** A framed window at a point of the map, which opens toward the map's center. */
export default class InfoWindow extends InfoWindowBase {
  static readonly ANCHOR_UPPERRIGHT = 'upperright'
  static readonly ANCHOR_LOWERRIGHT = 'lowerright'
  static readonly ANCHOR_LOWERLEFT = 'lowerleft'
  static readonly ANCHOR_UPPERLEFT = 'upperleft'

  override readonly declaredClass: string = 'corvane.controls.InfoWindow'
  /**
   * Names the corner of the point toward which the window opens, and is also the pointer's CSS
   * class.
   */
  override anchor = InfoWindow.ANCHOR_UPPERRIGHT
  /** If set, the window always opens to this side of its point. */
  fixedAnchor: string | null = null
  override isShowing = true
  isContentShowing = true
  isTitleBarShowing = true
  width = 250
  height = 150
  title = 'Info Window'

  /**
   * Field initializers run after the base constructor returns, so the template has already been
   * handed over when the parts are looked up.
   */
  _infowindow = this.attached('_infowindow')
  _window = this.attached('_window')
  _pointer = this.attached('_pointer')
  _titlebar = this.attached('_titlebar')
  _border = this.attached('_border')
  _title = this.attached('_title')
  _content = this.attached('_content')
  _hide = this.attached('_hide')
  _user = this.attached('_user')
  _topleft = this.attached('_topleft')
  _topright = this.attached('_topright')
  _bottomleft = this.attached('_bottomleft')
  _bottomright = this.attached('_bottomright')
  _sprite = this.attached('_sprite')

  onShow = this.hook('show')
  onHide = this.hook('hide')
  onResize = this.hook<[width: number, height: number]>('resize', 'width', 'height')
  onAnchorChange = this.hook<[anchor: string | null | undefined]>('anchor-change', 'anchor')

  /**
   * Empty until startup. Before that, show ignores a requested side and setFixedAnchor ignores any
   * name.
   */
  #anchors: string[] = []

  constructor(options: InfoWindowOptions = {}, node?: HTMLElement | string) {
    super({ template, texts: jsapi.widgets.popup }, node)
    // Must come after the field initializers, which would otherwise overwrite the options with the
    // defaults.
    Object.assign(this, options)
    this._title.textContent = this.title
    this.listen(this._hide, 'click', () => this.hide())
    this.listen(this.domNode, 'keydown', (event) => {
      if (event.key !== 'Escape') return
      this.hide()
      // Hiding the window takes away the element that had the focus, so the map receives it.
      this.focusMap()
    })
  }

  override startup(): void {
    // setMap calls this method as well, so a repeated call must do nothing.
    if (this.started) return
    super.startup()
    this.#anchors = [
      InfoWindow.ANCHOR_UPPERRIGHT,
      InfoWindow.ANCHOR_LOWERRIGHT,
      InfoWindow.ANCHOR_LOWERLEFT,
      InfoWindow.ANCHOR_UPPERLEFT,
    ]
    this.resize(this.width, this.height)
    if (!this.isTitleBarShowing) this.hideTitleBar()
    if (!this.isContentShowing) this.hideContent()
    // Quiet, so that starting doesn't emit a hide event for a window that nobody has opened.
    this.hide(null, true)
  }

  override setMap(map: CorvaneMap): void {
    super.setMap(map)
    map.root.append(this.domNode)
    this.startup()
  }

  /**
   * The fixed side wins over the requested one, which wins over the side that the map suggests. A
   * quiet call places and reveals the window, but skips the map listeners, the start of controls
   * in the title and content, and the show event.
   */
  show(point: Point | ScreenPoint, anchor?: string | null, quiet = false): void {
    const { map } = this
    if (!point) return
    // Tells a map point from a screen point. A map point can't be converted without a map, so the
    // call then does nothing.
    const isOnMap = 'spatialReference' in point
    if (isOnMap && !map) return
    this.mapCoords = isOnMap ? point : null
    // A screen point is copied because x may change on the next line, and the caller's object
    // should keep its value.
    const coords = isOnMap ? map!.toScreen(point, true) : new ScreenPoint(point.x, point.y)
    if (map) coords.x = toNearestCopy(coords.x, map)
    this.coords = coords
    const preferredAnchor = anchor && this.#anchors.includes(anchor) ? anchor : this._getAnchor(coords)
    // The old class has to go before the anchor changes, or the pointer would keep the classes of
    // two sides.
    this._pointer.classList.remove(this.anchor)
    this.anchor = this.fixedAnchor || preferredAnchor
    this._adjustPosition(coords, this.anchor)
    this._pointer.classList.add(this.anchor)
    this.domNode.hidden = false
    this.isShowing = true
    if (quiet) return
    this.__registerMapListeners()
    for (const part of [this._title, this._content]) this.startControls(part)
    this.onShow()
  }

  /**
   * The first argument has no effect. It is there so that quiet can be passed as the second.
   */
  hide(_ignored?: unknown, quiet = false): void {
    this.domNode.hidden = true
    this.isShowing = false
    if (quiet) return
    this.__unregisterMapListeners()
    this.onHide()
  }

  override resize(width?: number, height?: number): void {
    // A missing or zero size leaves the window as it is, and no resize event follows.
    if (!width || !height) return
    const setSizes = (
      part: HTMLElement,
      sizes: Partial<Record<'width' | 'height' | 'marginLeft' | 'marginTop', number>>,
    ) => {
      for (const [name, pixels] of Object.entries(sizes)) part.style[name as 'width'] = `${pixels}px`
    }
    // The subtracted numbers leave room for the frame and the close button. A window of 250 by 150
    // gets a title 225 wide, content 113 high and a close button at 228.
    setSizes(this._title, { width: width - 25 })
    setSizes(this._content, { height: height - 37 })
    setSizes(this._hide, { marginLeft: width - 22 })
    setSizes(this._user, { width: width - 8 })
    setSizes(this._topleft, { height, marginLeft: width })
    setSizes(this._topright, { width, height })
    setSizes(this._bottomleft, { marginLeft: width, marginTop: height })
    setSizes(this._bottomright, { width: width - 5, marginTop: height })
    // Stored before the placement below, because _adjustPosition reads both fields.
    this.width = width
    this.height = height
    if (this.coords) this._adjustPosition(this.coords, this.anchor)
    this.onResize(width, height)
  }

  /** With `isDelta`, each offset counts from where the window was last placed. */
  move(point: { x: number; y: number }, isDelta = false): void {
    const { coords, map } = this
    let position = point
    if (isDelta) {
      if (!coords) return
      // Leaves coords unchanged, so offsets don't add up: from x 100, a delta of 10 and then one
      // of 25 lead to 110 and 125.
      position = coords.offset(point.x, point.y)
    } else {
      this.coords = new ScreenPoint(point.x, point.y)
      // A window that was opened at a map point stays tied to the map, now at the new place.
      if (this.mapCoords && map) this.mapCoords = map.toMap(point)
    }
    this.#moveTo(position)
  }

  /** Makes the window always open to one side. Without an argument, the point decides again. */
  setFixedAnchor(anchor?: string | null): void {
    if (anchor && !this.#anchors.includes(anchor)) return
    this.fixedAnchor = anchor || null
    // The map point comes first because show then works out its present position on the screen.
    const point = this.mapCoords ?? this.coords
    if (this.isShowing && point) this.show(point, anchor)
    // Emitted for a hidden window too, with the argument as it was passed.
    this.onAnchorChange(anchor)
  }

  setTitle(title: WindowContent): this {
    this.__setValue('_title', title)
    return this
  }

  setContent(content: WindowContent): this {
    this.__setValue('_content', content)
    return this
  }

  showTitleBar(): void {
    // The border belongs to both the title bar and the content. Each of the four methods here
    // switches it, so the last call decides whether it is visible.
    this.#setVisible(true, this._titlebar, this._border)
    this.isTitleBarShowing = true
  }

  hideTitleBar(): void {
    this.#setVisible(false, this._titlebar, this._border)
    this.isTitleBarShowing = false
  }

  showContent(): void {
    this.#setVisible(true, this._content, this._border)
    this.isContentShowing = true
  }

  hideContent(): void {
    this.#setVisible(false, this._content, this._border)
    this.isContentShowing = false
  }

  override destroy(): void {
    if (this.destroyed) return
    this.__unregisterMapListeners()
    for (const part of [this._title, this._content]) this.destroyControls(part)
    super.destroy()
  }

  /** The side on which the map has more room. */
  _getAnchor(point?: { x: number; y: number } | null): string {
    // Without a map or a point there is nothing to compare, so the upper right is used.
    return this.map && point ? this.map.getInfoWindowAnchor(point) : InfoWindow.ANCHOR_UPPERRIGHT
  }

  _adjustPosition(point: { x: number; y: number }, anchor: string): void {
    // The outer element sits at the point, and the window is offset from it by one horizontal and
    // one vertical side. The opposite sides are cleared, or those of an earlier anchor would still
    // apply. At 250 by 150, the upper right gives left 6 and bottom 200, and the lower left gives
    // right 268 and top 43.
    this.#moveTo(point)
    const isLeft = anchor.endsWith('left')
    const isUpper = anchor.startsWith('upper')
    const { style } = this._window
    style.left = isLeft ? '' : '6px'
    style.right = isLeft ? `${this.width + 18}px` : ''
    style.top = isUpper ? '' : '43px'
    style.bottom = isUpper ? `${this.height + 50}px` : ''
  }

  #moveTo({ x, y }: { x: number; y: number }): void {
    this._infowindow.style.left = `${Math.round(x)}px`
    this._infowindow.style.top = `${Math.round(y)}px`
  }

  #setVisible(isVisible: boolean, ...parts: HTMLElement[]): void {
    for (const part of parts) part.hidden = !isVisible
  }
}

/** On a map that repeats the world, returns the x of the copy nearest to the map's center. */
function toNearestCopy(x: number, map: CorvaneMap): number {
  const worldWidth = map._getFrameWidth()
  // A width of -1 means that the world doesn't repeat, so x stays as it is.
  if (worldWidth === -1) return x
  let nearest = x % worldWidth
  // In JavaScript the remainder of a negative number is negative: for a world of 256 pixels, -100
  // stays -100 and becomes 156 here.
  if (nearest < 0) nearest += worldWidth
  // On a map wider than the world, moves on by whole worlds up to the middle copy. With a map of
  // 1000 and a world of 256 the limit is 372, so 156 becomes 412.
  while (map.width > worldWidth && nearest < (map.width - worldWidth) / 2) nearest += worldWidth
  return nearest
}
