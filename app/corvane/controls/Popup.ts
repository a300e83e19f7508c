import '../css/Popup.css'
import { fillTemplate } from 'toolkit/template'
import type Extent from '../geometry/Extent'
import type Point from '../geometry/Point'
import ScreenPoint from '../geometry/ScreenPoint'
import type { Content } from '../InfoTemplate'
import type { Placeable } from '../InfoWindowBase'
import type CorvaneMap from '../map'
import jsapi from '../nls/jsapi'
import PopupBase from '../PopupBase'

const template = `
<div class="corvanePopup" role="dialog" aria-label="\${NLS_title}" hidden>
  <div class="corvanePopupBox" data-attach-point="box">
    <div class="corvanePopupBar">
      <div class="corvanePopupTitle" data-attach-point="title"></div>
      <span class="corvanePopupPosition" data-attach-point="position"></span>
      <button type="button" data-attach-point="previous" title="\${NLS_prevFeature}" aria-label="\${NLS_prevFeature}">‹</button>
      <button type="button" data-attach-point="next" title="\${NLS_nextFeature}" aria-label="\${NLS_nextFeature}">›</button>
      <button type="button" data-attach-point="maximize" title="\${NLS_maximize}" aria-label="\${NLS_maximize}">□</button>
      <button type="button" data-attach-point="close" title="\${NLS_close}" aria-label="\${NLS_close}">×</button>
    </div>
    <div class="corvanePopupContent" data-attach-point="content"></div>
    <div class="actionList"><a class="action zoomTo" href="#" data-attach-point="zoomTo">\${NLS_zoomTo}</a></div>
  </div>
</div>`

/** The map's pop-up window on large screens: it stands at a place and pages through the features found there. */
export default class Popup extends PopupBase {
  override readonly declaredClass: string = 'corvane.controls.Popup'
  _title = this.attached('title')
  _content = this.attached('content')
  _prevFeatureButton = this.attached<HTMLButtonElement>('previous')
  _nextFeatureButton = this.attached<HTMLButtonElement>('next')
  /** The map point at which it was last shown. */
  location: Point | null = null

  #box = this.attached('box')
  #position = this.attached('position')
  #zoomTo = this.attached('zoomTo')
  #maximize = this.attached('maximize')
  #pager: { next(): void; previous(): void } | null = null
  #isMaximized = false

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
    this.listen(this.#maximize, 'click', () => (this.#isMaximized ? this.restore() : this.maximize()))
    this.listen(this.attached('close'), 'click', () => this.hide())
    this.listen(this.#zoomTo, 'click', (event) => {
      event.preventDefault()
      this.#zoomToFeature()
    })
    this.listen(this.domNode, 'keydown', (event) => event.key === 'Escape' && this.hide())
    this.on('selection-change', () => this.#showFeature())
    this.on('dfd-complete', () => this.#answered())
    this.on('set-features', () => this.#updatePages())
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
    this.#standAt(this.coords)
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
      if (coords) this.#standAt(coords.offset(point.x, point.y))
      return
    }
    this.coords = new ScreenPoint(point.x, point.y)
    if (this.mapCoords && map) this.mapCoords = map.toMap(this.coords)
    this.#standAt(this.coords)
  }

  setTitle(title: Placeable): this {
    this.__setValue('_title', title)
    return this
  }

  setContent(content: Placeable): this {
    this.__setValue('_content', content)
    return this
  }

  /** The width of the window and the height that its content may take. */
  override resize(width?: number, height?: number): void {
    if (!width || !height) return
    this.#box.style.inlineSize = `${width}px`
    this._content.style.maxBlockSize = `${height}px`
  }

  /** Brings the window back to its place after its content or the page around it has changed. */
  reposition(): void {
    if (this.isShowing && this.mapCoords) this.show(this.mapCoords, this.anchor, true)
  }

  override get _maximized(): boolean {
    return this.#isMaximized
  }

  override maximize(): void {
    this.#fillMap(true)
  }

  override restore(): void {
    this.#fillMap(false)
  }

  /** Has somebody else page with the window's buttons; without an owner they are the window's own again. */
  _setPagerCallbacks(owner?: object | null, next?: () => void, previous?: () => void): void {
    this.#pager =
      owner && next && previous
        ? { next: () => next.call(owner), previous: () => previous.call(owner) }
        : null
    if (!this.#pager) this.#updatePages()
  }

  #fillMap(fills: boolean): void {
    if (fills === this.#isMaximized) return
    this.#isMaximized = fills
    this.domNode.classList.toggle('isMaximized', fills)
    const { NLS_maximize, NLS_restore } = jsapi.widgets.popup
    this.#maximize.title = this.#maximize.ariaLabel = fills ? NLS_restore : NLS_maximize
    if (fills) this.onMaximize()
    else this.onRestore()
  }

  #standAt({ x, y }: { x: number; y: number }): void {
    this.domNode.style.translate = `${Math.round(x)}px ${Math.round(y)}px`
  }

  #showFeature(): void {
    const feature = this.getSelectedFeature()
    this.#updatePages()
    if (!feature) return
    void this.#fill((title) => this.setTitle(title), feature.getTitle())
    void this.#fill((content) => this.setContent(content), feature.getContent())
    this.updateHighlight(this.map, feature)
    if (this.isShowing && this.highlight) this.showHighlight()
  }

  /** What takes time to make is shown only if its feature is still the selected one. */
  async #fill(set: (value: Placeable) => void, value: Content): Promise<void> {
    if (!(value instanceof Promise)) {
      set(value)
      return
    }
    const feature = this.getSelectedFeature()
    set('')
    const made = await value.catch((error: Error) => error.message)
    if (this.getSelectedFeature() === feature) set(made)
  }

  #answered(): void {
    this.#updatePages()
    if (!this.deferreds && !this.count) this.setTitle(jsapi.widgets.popup.NLS_noInfo).setContent('')
  }

  #updatePages(): void {
    const { count, selectedIndex } = this
    const text = jsapi.widgets.popup.NLS_pagingInfo
    this.#position.textContent =
      count > 1 ? fillTemplate(text, { index: selectedIndex + 1, total: count }) : ''
    this.#zoomTo.classList.toggle('hidden', !this.getSelectedFeature()?.geometry)
    if (this.#pager) return
    this._prevFeatureButton.classList.toggle('hidden', count < 2)
    this._nextFeatureButton.classList.toggle('hidden', count < 2)
    this._prevFeatureButton.disabled = selectedIndex <= 0
    this._nextFeatureButton.disabled = selectedIndex >= count - 1
  }

  #zoomToFeature(): void {
    const { map } = this
    const extent: Extent | null | undefined = this.getSelectedFeature()?.geometry?.getExtent()
    if (!map || !extent) return
    this.restore()
    if (extent.getWidth() || extent.getHeight()) void map.setExtent(extent.expand(1.5), true)
    else void Promise.all([map.zoomBy(4), map.centerAt(extent.getCenter())])
  }
}
