import jsapi from 'corvane/nls/jsapi'
import type { Position } from 'kesto/AppConfig'
import BaseWidget from 'kesto/BaseWidget'
import setAriaDisabled from 'kesto/utils/setAriaDisabled'
import type texts from './nls/strings.json'

/** Two buttons that zoom the map in and out by one level. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-zoomslider'

  private btnZoomIn = this.attached('btnZoomIn')
  private btnZoomOut = this.attached('btnZoomOut')

  override postCreate(): void {
    super.postCreate()
    this.btnZoomIn.title = this.btnZoomIn.ariaLabel = jsapi.map.zoomIn
    this.btnZoomOut.title = this.btnZoomOut.ariaLabel = jsapi.map.zoomOut
    this.listen(this.btnZoomIn, 'click', () => this._onBtnZoomInClicked())
    this.listen(this.btnZoomOut, 'click', () => this._onBtnZoomOutClicked())
    this.own(this.map.on('zoom-end', () => this._zoomHandler()))
    this._zoomHandler()
  }

  override setPosition(position: Position, container?: HTMLElement): void {
    super.setPosition(position, container)
    const { height } = position
    this._setOrientation(!(typeof height === 'number' && height <= 30))
  }

  _onBtnZoomInClicked(): void {
    void this.map._extentUtil({ numLevels: 1 })
  }

  _onBtnZoomOutClicked(): void {
    void this.map._extentUtil({ numLevels: -1 })
  }

  /** Disables the button whose direction has no further level. */
  _zoomHandler(): void {
    const { map } = this
    const level = map.getLevel()
    const isClosest = level > -1 && level === map.getMaxZoom()
    const isFarthest = level > -1 && level === map.getMinZoom()
    setAriaDisabled(this.btnZoomIn, isClosest)
    setAriaDisabled(this.btnZoomOut, isFarthest && !isClosest)
  }

  _setOrientation(isVertical: boolean): void {
    this.domNode.classList.toggle('vertical', isVertical)
    this.domNode.classList.toggle('horizontal', !isVertical)
    for (const [button, verticalClass, horizontalClass] of [
      [this.btnZoomIn, 'kesto-corner-top', 'kesto-corner-leading'],
      [this.btnZoomOut, 'kesto-corner-bottom', 'kesto-corner-trailing'],
    ] as const) {
      button.classList.toggle(verticalClass, isVertical)
      button.classList.toggle(horizontalClass, !isVertical)
      button.classList.toggle('kesto-float-leading', !isVertical)
    }
  }
}
