import '../css/icons.css'
import '../css/PopupMobile.css'
import { escapeHTML, fillTemplate } from 'toolkit/template'
import type Point from '../geometry/Point'
import type ScreenPoint from '../geometry/ScreenPoint'
import type { WindowContent } from '../InfoWindowBase'
import type CorvaneMap from '../map'
import jsapi from '../nls/jsapi'
import PopupBase, { type FeatureList } from '../PopupBase'
import InfoView from './InfoView'
import dArrow from './images/whitedown.png'
import lArrow from './images/whitel.png'
import rArrow from './images/whiter.png'
import cross from './images/whitex.png'
import NavigationBar from './NavigationBar'
import findPopupPosition from './popup/findPopupPosition'
import type { TouchItem } from './touchItems'

const renderButton = (name: string, icon: string, text: string, style = name) =>
  `<button type="button" class="titleButton ${style}" data-attach-point="${name}" aria-label="\${${text}}"><span class="corvaneIcon ${icon}"></span></button>`

const template = `
<div class="corvanePopupMobile" role="dialog" aria-label="\${NLS_title}">
  <div class="sizer">
    <div class="titlePane">
      <div class="spinner hidden" data-attach-point="spinner"></div>
      <div class="title" data-attach-point="title" dir="auto" aria-live="polite"></div>
      <div class="pages">
        ${renderButton('previous', 'back', 'NLS_prevFeature', 'prev hidden')}
        <div class="footer" dir="auto" data-attach-point="footer"></div>
        ${renderButton('next', 'forth', 'NLS_nextFeature', 'next hidden')}
      </div>
      ${renderButton('close', 'close', 'NLS_close')}
      ${renderButton('arrow', 'up', 'NLS_maximize', 'arrow hidden')}
    </div>
  </div>
  <div class="pointer top hidden" data-attach-point="topPointer"></div>
  <div class="pointer bottom hidden" data-attach-point="bottomPointer"></div>
</div>`

const blank = '\u00a0'

/**
 * The map's pop-up on small screens: a small title beside the feature. One more tap opens the feature's content over
 * the whole page.
 */
export default class PopupMobile extends PopupBase {
  override readonly declaredClass: string = 'corvane.controls.PopupMobile'
  location: Point | null = null
  popupNavigationBar: NavigationBar | null = null
  popupInfoView: InfoView | null = null
  xIcon = cross
  dArrowIcon = dArrow
  lArrowIcon = lArrow
  rArrowIcon = rArrow
  offsetX = 3
  offsetY = 3
  zoomFactor = 4
  marginLeft = 10
  marginTop = 10

  _title = this.attached('title')
  _footer = this.attached('footer')
  /** Contains the content of the selected feature in the full view. */
  _contentPane: HTMLElement | null = null
  /** Shows the full title above the content. */
  #heading: HTMLElement | null = null
  #spinner = this.attached('spinner')
  #previous = this.attached('previous')
  #next = this.attached('next')
  #arrow = this.attached('arrow')
  #topPointer = this.attached('topPointer')
  #bottomPointer = this.attached('bottomPointer')
  #position = { left: 0, top: 0 }

  onShow = () => this.emit('show', { target: this })
  onHide = () => this.emit('hide', { target: this })

  constructor(options?: object | null, node?: HTMLElement | string) {
    super({ template, texts: jsapi.widgets.popup }, node)
    Object.assign(this, options)
    this.listen(this.attached('close'), 'click', () => this.hide())
    this.listen(this.domNode, 'keydown', ({ key }) => {
      if (key !== 'Escape') return
      this.hide()
      this.focusMap()
    })
    this.listen(this.#arrow, 'click', () => this._toggleView())
    this.listen(this.#previous, 'click', () => this.selectPrevious())
    this.listen(this.#next, 'click', () => this.selectNext())
    this.on('selection-change', () => this.#showFeature())
    this.on('clear-features', () => {
      this._updateUI()
      this.hideHighlight()
    })
    this.on('dfd-complete', () => this._updateUI())
    this._makeFullView()
    this.#toggleFullView(false)
    this.domNode.hidden = true
  }

  override setMap(map: CorvaneMap): void {
    super.setMap(map)
    map.root.append(this.domNode)
    if (this.highlight) this.enableHighlight(map)
  }

  override unsetMap(map?: CorvaneMap): void {
    this.disableHighlight()
    super.unsetMap(map)
  }

  /** Without a point, the pop-up appears where it was before. */
  show(point?: Point | ScreenPoint | null): void {
    const { map } = this
    if (!point || !map) {
      this.domNode.hidden = false
      this.isShowing = true
      return
    }
    const isOnMap = 'spatialReference' in point
    this.location = this.mapCoords = isOnMap ? point : map.toMap(point)
    // Users who go to another location from the full view want to see it.
    this.#toggleFullView(false)
    if (this._maximized) this.restore()
    else this._setPosition(isOnMap ? map.toScreen(point) : point)
    if (this.isShowing) return
    this.domNode.hidden = false
    this.isShowing = true
    this.__registerMapListeners()
    this.startControls(this._title)
    if (this.highlight) this.showHighlight()
    this.onShow()
  }

  /** Also closes the full view, which would otherwise stay open over the page. */
  hide(): void {
    this.#toggleFullView(false)
    this.#hideMapPopup()
  }

  /** Closes the full view and returns to the map. */
  override restore(): void {
    this.#toggleFullView(false)
  }

  #hideMapPopup(): void {
    if (!this.isShowing) return
    this.domNode.hidden = true
    this.isShowing = false
    this.__unregisterMapListeners()
    this.hideHighlight()
    this.onHide()
  }

  /** With `isDelta`, moves it by this much from where it was last placed. */
  move({ x, y }: { x: number; y: number }, isDelta = false): void {
    if (isDelta) this.#moveTo(this.#position.left + x, this.#position.top + y)
    else this._setPosition({ x, y })
  }

  setTitle(title: WindowContent, footer: WindowContent = blank): this {
    this.__setValue('_title', title)
    this.__setValue('_footer', footer)
    toggle(this._footer, footer !== blank)
    if (this.#heading) this.#heading.textContent = this._title.textContent
    return this
  }

  setContent(content: WindowContent): this {
    this.__setValue('_contentPane', content)
    if (this._contentPane) this.startControls(this._contentPane)
    // Tools also show content without a feature.
    toggle(this.#arrow, !!this._contentPane?.hasChildNodes())
    return this
  }

  override setFeatures(list: FeatureList): void {
    super.setFeatures(list)
    this._updateUI()
  }

  selectNext(): void {
    this.select(this.selectedIndex + 1)
  }

  selectPrevious(): void {
    this.select(this.selectedIndex - 1)
  }

  override destroy(): void {
    if (this.destroyed) return
    if (this.map) this.unsetMap()
    this.hide()
    for (const part of [this._title, this._footer, this._contentPane]) if (part) this.destroyControls(part)
    this.popupNavigationBar?.destroy()
    this.popupInfoView?.destroy()
    super.destroy()
  }

  _setPosition({ x, y }: { x: number; y: number }): void {
    const { map } = this
    if (!map) return
    const visible = map.visibleBox
    const { pointer, isBelow, ...position } = findPopupPosition(
      x - visible.left,
      y - visible.top,
      visible.width,
      visible.height,
    )
    this.#position = { left: position.left + visible.left, top: position.top + visible.top }
    this.#moveTo(this.#position.left, this.#position.top)
    const activePointer = isBelow ? this.#topPointer : this.#bottomPointer
    activePointer.style.left = `${pointer}px`
    this.#topPointer.classList.toggle('hidden', !isBelow)
    this.#bottomPointer.classList.toggle('hidden', isBelow)
  }

  #moveTo(left: number, top: number): void {
    this.domNode.style.left = `${left}px`
    this.domNode.style.top = `${top}px`
  }

  _updateUI(): void {
    const { count, selectedIndex, deferreds } = this
    const { NLS_pagingInfo, NLS_searching, NLS_noInfo } = jsapi.widgets.popup
    const feature = this.getSelectedFeature()
    const position = feature
      ? fillTemplate(NLS_pagingInfo, { index: selectedIndex + 1, total: count })
      : blank
    toggle(this.#arrow, !!feature)
    const items = this.popupNavigationBar?.getItems() ?? []
    const findCell = (name: string) => items.find((item) => item.name === name)?._node?.parentElement
    for (const part of [this.#previous, findCell('PreviousButton')])
      toggle(part, !!feature && selectedIndex > 0)
    for (const part of [this.#next, findCell('NextButton')])
      toggle(part, !!feature && selectedIndex < count - 1)
    const title = items.find((item) => item.name === 'Title')?._node
    if (title) title.textContent = position
    toggle(this.#spinner, !!deferreds)
    if (deferreds && !feature) this.setTitle(`${NLS_searching}...`)
    else if (!feature) this.setTitle(escapeHTML(this.failures[0] ?? NLS_noInfo))
    else
      void this.showWhenReady(
        (featureTitle) => this.setTitle(featureTitle || blank, position),
        feature.getTitle(),
      )
  }

  #showFeature(): void {
    this._updateUI()
    const feature = this.getSelectedFeature()
    if (!feature) return
    void this.showWhenReady((content) => this.setContent(content), feature.getContent())
    this.updateHighlight(this.map, feature)
    if (this.isShowing && this.highlight) this.showHighlight()
  }

  // The full view

  /** Opens the content over the page. */
  _toggleView(): void {
    this.popupInfoView?.animateTo(0)
    this.#toggleFullView(true)
    this.#hideMapPopup()
    this.popupInfoView?.container.focus({ preventScroll: true })
  }

  _makeFullView(): void {
    const texts = jsapi.widgets.popup
    const createIcon = (name: string, src: string, label: string, position: string, toggleGroup?: string) =>
      ({ name, type: 'img', src, srcAlt: src, label, position, toggleGroup }) satisfies TouchItem
    const toggleButton = createIcon('ToggleButton', this.dArrowIcon, texts.NLS_restore, 'right', 'toggle')
    const bar = new NavigationBar(
      {
        items: [
          createIcon('CloseButton', this.xIcon, texts.NLS_close, 'left'),
          { name: 'Title', type: 'span', text: '', position: 'center' },
          toggleButton,
          createIcon('PreviousButton', this.lArrowIcon, texts.NLS_prevFeature, 'right2', 'previous'),
          createIcon('NextButton', this.rArrowIcon, texts.NLS_nextFeature, 'right1', 'next'),
        ],
      },
      appendToBody('corvanePopupMobileBar'),
    )
    const view = new InfoView(
      {
        items: ['Navigator', 'content', 'attachment'].map((name) => ({ name, type: 'div', text: '' })),
      },
      appendToBody('corvaneMobilePopupInfoView'),
    )
    bar.on('select', ({ item }) => this.#handleBarTap(item))
    bar.on('un-select', ({ item }) => this.#handleBarTap(item))
    view.enableTouchScroll()
    for (const { container } of [bar, view])
      this.listen(container, 'keydown', ({ key }) => key === 'Escape' && this.#handleBarTap(toggleButton))
    bar.startup()
    view.startup()
    const [heading, content] = view.getItems()
    this.#heading = heading!._node!
    for (const text of [this.#heading, bar.getItems()[1]!._node!]) text.dir = 'auto'
    this._contentPane = content!._node!
    this._contentPane.after(this.failureNote)
    this.popupNavigationBar = bar
    this.popupInfoView = view
  }

  #handleBarTap({ name }: TouchItem): void {
    this.popupInfoView?.animateTo(0)
    if (name === 'PreviousButton') this.selectPrevious()
    if (name === 'NextButton') this.selectNext()
    if (name !== 'CloseButton' && name !== 'ToggleButton') return
    this.hide()
    if (name === 'CloseButton') this.focusMap()
    else {
      this.show(this.location)
      this.#arrow.focus({ preventScroll: true })
    }
  }

  #toggleFullView(isShown: boolean): void {
    for (const part of [this.popupNavigationBar, this.popupInfoView])
      if (part) part.container.hidden = !isShown
  }
}

function toggle(part: HTMLElement | null | undefined, isShown: boolean): void {
  part?.classList.toggle('hidden', !isShown)
}

function appendToBody(className: string): HTMLElement {
  const element = document.createElement('div')
  element.className = className
  document.body.append(element)
  return element
}
