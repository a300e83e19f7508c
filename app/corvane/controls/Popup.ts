import '../css/icons.css'
import '../css/Popup.css'
import { fillTemplate } from 'toolkit/template'
import type Point from '../geometry/Point'
import ScreenPoint from '../geometry/ScreenPoint'
import type { WindowContent } from '../InfoWindowBase'
import type Layer from '../layers/layer'
import type CorvaneMap from '../map'
import goTo, { closerScale } from '../map/goTo'
import jsapi from '../nls/jsapi'
import PopupBase from '../PopupBase'

const renderButton = (name: string, icon: string, text: string) =>
  `<button type="button" data-attach-point="${name}" title="\${${text}}" aria-label="\${${text}}"><span class="corvaneIcon ${icon}"></span></button>`

const template = `
<div class="corvanePopup" role="dialog" aria-label="\${NLS_title}" hidden>
  <div class="corvanePopupBox" data-attach-point="box">
    <div class="corvanePopupBar">
      <div class="corvanePopupTitle" data-attach-point="title" dir="auto" aria-live="polite"></div>
      ${renderButton('maximize', 'maximize', 'NLS_maximize')}
      ${renderButton('close', 'close', 'NLS_close')}
    </div>
    <div class="corvanePopupPages" data-attach-point="pages">
      ${renderButton('previous', 'back', 'NLS_prevFeature')}
      <span class="corvanePopupPosition" dir="auto" data-attach-point="position"></span>
      ${renderButton('next', 'forth', 'NLS_nextFeature')}
    </div>
    <div class="corvanePopupContent" data-attach-point="content" tabindex="0"></div>
    <div class="actionList"><a class="action zoomTo" href="#" data-attach-point="zoomTo"><span class="corvaneIcon zoom"></span>\${NLS_zoomTo}</a></div>
  </div>
</div>`

/** Pixels that stay free between the window and the map's edge. */
const margin = 8
/** Pixels between the window and its point. */
const gap = 12
/** The minimum height of the content in pixels. */
const minHeight = 60

/** The map's pop-up on large screens. It points to a location and pages through the features found there. */
export default class Popup extends PopupBase {
  override readonly declaredClass: string = 'corvane.controls.Popup'
  _title = this.attached('title')
  _content = this.attached('content')
  _prevFeatureButton = this.attached<HTMLButtonElement>('previous')
  _nextFeatureButton = this.attached<HTMLButtonElement>('next')
  /** The map point at which it was last shown. */
  location: Point | null = null

  #box = this.attached('box')
  #pages = this.attached('pages')
  #position = this.attached('position')
  #zoomLink = this.attached('zoomTo')
  #maximizeButton = this.attached('maximize')
  #pager: { next(): void; previous(): void } | null = null
  #isMaximized = false
  /** The maximum height of the content in pixels. */
  #maxHeight = 316

  onShow = () => this.emit('show', { target: this })
  onHide = () => this.emit('hide', { target: this })
  onMaximize = () => this.emit('maximize', { target: this })
  onRestore = () => this.emit('restore', { target: this })

  constructor() {
    super({ template, texts: jsapi.widgets.popup })
    this.listen(this._prevFeatureButton, 'click', () =>
      this.#pager ? this.#pager.previous() : this.select(this.selectedIndex - 1),
    )
    this.listen(this._nextFeatureButton, 'click', () =>
      this.#pager ? this.#pager.next() : this.select(this.selectedIndex + 1),
    )
    this.listen(this.#maximizeButton, 'click', () => (this.#isMaximized ? this.restore() : this.maximize()))
    this.listen(this.attached('close'), 'click', () => this.close())
    this.listen(this.#zoomLink, 'click', (event) => {
      event.preventDefault()
      this.#zoomToFeature()
    })
    this.listen(this.domNode, 'keydown', (event) => event.key === 'Escape' && this.close())
    this.on('selection-change', () => this.#showFeature())
    this.on('dfd-complete', () => this.#updateResults())
    this.on('set-features', () => this.#updateResults())
    this._content.after(this.failureNote)
    // If a title, images, or actions load late, shrink the content, so that the top of the window stays on the map. A
    // moving map places the window again when it stops.
    const refit = () => this.map?.isMoving || this.reposition()
    this.watchSize(refit, this._title, this._content, this.#zoomLink.parentElement!)
    this.on('clear-features', () => this.#updatePages())
    this.#updatePages()
  }

  override setMap(map: CorvaneMap): void {
    super.setMap(map)
    map.root.append(this.domNode)
    if (this.highlight) this.enableHighlight(map)
  }

  override unsetMap(map?: CorvaneMap): void {
    this.hide()
    this.disableHighlight()
    super.unsetMap(map)
    this.domNode.remove()
  }

  show(point: Point | ScreenPoint, anchor?: string | null, quiet = false): void {
    const { map } = this
    if (!map) return
    const isOnMap = 'spatialReference' in point
    this.mapCoords = isOnMap ? point : null
    this.coords = isOnMap ? map.toScreen(point, true) : new ScreenPoint(point.x, point.y)
    this.location = isOnMap ? point : map.toMap(point)
    this.anchor = anchor || map.getInfoWindowAnchor(this.coords)
    this.domNode.dataset['anchor'] = this.anchor
    this.domNode.hidden = false
    this.#fitToMap(this.coords, map)
    this.#moveTo(this.coords)
    this.isShowing = true
    if (quiet) return
    this.__registerMapListeners()
    for (const part of [this._title, this._content]) this.startControls(part)
    if (this.highlight) this.showHighlight()
    this.onShow()
  }

  hide(_ignored?: unknown, quiet = false): void {
    if (!this.isShowing) return
    this.domNode.hidden = true
    this.isShowing = false
    if (quiet) return
    this.__unregisterMapListeners()
    this.hideHighlight()
    this.restore()
    this.onHide()
  }

  move(point: { x: number; y: number }, isDelta = false): void {
    const { coords, map } = this
    if (isDelta) {
      if (coords) this.#moveTo(coords.offset(point.x, point.y))
      return
    }
    this.coords = new ScreenPoint(point.x, point.y)
    if (this.mapCoords && map) this.mapCoords = map.toMap(this.coords)
    this.#moveTo(this.coords)
  }

  setTitle(title: WindowContent): this {
    this.__setValue('_title', title)
    return this
  }

  setContent(content: WindowContent): this {
    this.__setValue('_content', content)
    this._content.scrollTop = 0
    return this
  }

  /** Sets the width of the window and the maximum height of its content. */
  override resize(width?: number, height?: number): void {
    if (!width || !height) return
    this.domNode.style.setProperty('--width', `${width}px`)
    this.#maxHeight = height
    this.reposition()
  }

  /** Places the window again after its content or the page around it has changed. */
  reposition(): void {
    if (this.isShowing && this.mapCoords) this.show(this.mapCoords, this.anchor, true)
  }

  override get _maximized(): boolean {
    return this.#isMaximized
  }

  override maximize(): void {
    this.#setMaximized(true)
  }

  override restore(): void {
    this.#setMaximized(false)
  }

  /** Lets other code handle the paging buttons. Without an owner, the pop-up handles them again. */
  _setPagerCallbacks(owner?: object | null, next?: () => void, previous?: () => void): void {
    this.#pager =
      owner && next && previous
        ? { next: () => next.call(owner), previous: () => previous.call(owner) }
        : null
    this.#updatePages()
  }

  /** Hides the pop-up like its Close button does. If the pop-up had the focus, the map gets it. */
  close(): void {
    const { map } = this
    const hadFocus = this.domNode.contains(document.activeElement)
    this.hide()
    // Something that was waiting for the pop-up may have opened it again.
    if (hadFocus && !this.isShowing) this.focusMap(map)
  }

  #setMaximized(isMaximized: boolean): void {
    if (isMaximized === this.#isMaximized) return
    this.#isMaximized = isMaximized
    this.domNode.classList.toggle('isMaximized', isMaximized)
    const { NLS_maximize, NLS_restore } = jsapi.widgets.popup
    this.#maximizeButton.title = this.#maximizeButton.ariaLabel = isMaximized ? NLS_restore : NLS_maximize
    this.#maximizeButton.firstElementChild!.className = `corvaneIcon ${isMaximized ? 'restore' : 'maximize'}`
    if (isMaximized) this.onMaximize()
    else this.onRestore()
  }

  /** Keeps the window in the uncovered part of the map: shifts it sideways if needed, and limits its height. */
  #fitToMap({ x, y }: { x: number; y: number }, map: CorvaneMap): void {
    const width = this.#box.offsetWidth
    const frameHeight = this.#box.offsetHeight - this._content.offsetHeight
    const fullHeight = frameHeight + Math.min(this.#maxHeight, this._content.scrollHeight) + gap
    const isAbove = this.anchor.startsWith('upper')
    const [top, bottom] = isAbove ? [y - fullHeight, y] : [y, y + fullHeight]
    const visible = map.visibleBoxFor({ left: x - width / 2, top, right: x + width / 2, bottom })
    const maxLeft = visible.left + visible.width - width - margin
    const left = Math.max(visible.left + margin, Math.min(x - width / 2, maxLeft))
    // Even at the map's edge, the window extends 20 pixels to both sides of its point.
    const offset = Math.round(Math.max(20 - width, Math.min(-20, left - x)))
    this.domNode.style.setProperty('--left', `${offset}px`)
    const getContentRoom = (available: number) => available - gap - margin - frameHeight
    const above = getContentRoom(y - visible.top)
    const below = getContentRoom(visible.top + visible.height - y)
    const room = isAbove ? above : below
    const height = Math.round(Math.max(minHeight, Math.min(this.#maxHeight, room)))
    this.domNode.style.setProperty('--max-height', `${height}px`)
    // If there isn't enough room above or below the point, cover it. Otherwise, the buttons would be out of reach.
    const shortfall = Math.min(minHeight, this._content.scrollHeight) - Math.max(above, below)
    const overlap = isAbove ? shortfall : Math.min(shortfall, y + gap - visible.top - margin)
    this.domNode.style.setProperty(
      '--overlap',
      `${shortfall > margin ? Math.round(Math.max(0, overlap)) : 0}px`,
    )
  }

  #moveTo({ x, y }: { x: number; y: number }): void {
    this.domNode.style.setProperty('--x', `${Math.round(x)}px`)
    this.domNode.style.setProperty('--y', `${Math.round(y)}px`)
  }

  #showFeature(): void {
    const feature = this.getSelectedFeature()
    this.#updatePages()
    if (!feature) return
    void this.showWhenReady((title) => this.setTitle(title), feature.getTitle())
    void this.showWhenReady((content) => this.setContent(content), feature.getContent())
    this.updateHighlight(this.map, feature)
    if (this.isShowing && this.highlight) this.showHighlight()
    this.reposition()
  }

  #updateResults(): void {
    this.#updatePages()
    const { NLS_noInfo, NLS_searching, NLS_title } = jsapi.widgets.popup
    const emptyTitle = this.failures.length ? NLS_title : NLS_noInfo
    if (!this.count) this.setTitle(this.deferreds ? `${NLS_searching}...` : emptyTitle).setContent('')
    this.domNode.ariaBusy = String(!!this.deferreds)
    this.reposition()
  }

  #updatePages(): void {
    const { count, selectedIndex } = this
    const text = jsapi.widgets.popup.NLS_pagingInfo
    this.#position.textContent =
      count > 1 ? fillTemplate(text, { index: selectedIndex + 1, total: count }) : ''
    this.#zoomLink.classList.toggle('hidden', !this.getSelectedFeature()?.geometry)
    this.#pages.classList.toggle('hidden', !this.#pager && count < 2)
    this._prevFeatureButton.disabled = !this.#pager && selectedIndex <= 0
    this._nextFeatureButton.disabled = !this.#pager && selectedIndex >= count - 1
  }

  #zoomToFeature(): void {
    const { map } = this
    const feature = this.getSelectedFeature()
    if (!map || !feature) return
    this.restore()
    // The feature of a pixel covers the whole raster, so zoom to the clicked point.
    const isPixel = (feature.getLayer() as Partial<Layer> | null)?.kind === 'image'
    // After zooming in by four levels, the surroundings still show where a point is.
    void goTo(map, (isPixel && this.mapCoords) || feature, { scale: closerScale(map, 16), expand: 1.5 })
  }
}
