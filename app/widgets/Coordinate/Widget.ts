import type Point from 'corvane/geometry/Point'
import Graphic from 'corvane/graphic'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type { MapPointerEvent } from 'corvane/map'
import takeClicks, { type Clicks } from 'corvane/map/takeClicks'
import PictureMarkerSymbol from 'corvane/symbols/PictureMarkerSymbol'
import overlays from 'kesto/overlays'
import { after } from 'toolkit/aspect'
import { handles } from 'toolkit/Handle'
import pin from './images/corvaneGreenPin16x26.png'
import keepInMap from './keepInMap'
import Readout from './Readout'

/** Shows the coordinates of the pointer or of a click. On phones, shows those of the visible map's center. */
export default class Widget extends Readout {
  static override baseClass = 'kesto-widget-coordinate'

  graphicsLayer = new GraphicsLayer()
  _markerGraphic: Graphic | null = null
  enableRealtime = false

  private locateContainer = this.attached('locateContainer')
  private locateButton = this.attached('locateButton')
  /** Whether the center's coordinates are shown, as on phones. */
  #showsCenter = false
  /** The widget's claim to clicks on the map, while the user can click locations. */
  #clicks: Clicks | null = null

  override postCreate(): void {
    super.postCreate()
    const { map, graphicsLayer } = this
    this.attached('coordinateBackground').classList.add('coordinate-background')
    this.own(map.on('extent-change', () => this.onExtentChange()))
    this.own(map.on('mouse-move', (event) => this.onMouseMove(event)))
    // Keyboard users mark the center of the map.
    this.own(
      map.on('key-down', ({ key }) => {
        if (key === 'Enter') this.onMapClick({ mapPoint: map.visibleCenter })
      }),
    )
    // While the map is moving, wait for "extent-change" at the end.
    this.own(after(map, 'coverChanged', () => map.isMoving || this.showCenter()))
    this.listen(this.locateButton, 'click', () => this.onLocateButtonClick())
    map.addLayer(graphicsLayer)
    this.own({ remove: () => map.removeLayer(graphicsLayer) })
    this.own(overlays.registerMovable(this.domNode))
  }

  override onOpen(): void {
    if (this.selectedItem) this.onExtentChange()
    else void this.findSystems()
  }

  override onClose(): void {
    if (this.selectedItem) this.setClickMode(false)
  }

  override destroy(): void {
    this.clearMarker()
    this.enableWebMapPopup()
    super.destroy()
  }

  override _adjustCoordinateInfoUI(): void {
    super._adjustCoordinateInfoUI()
    this.setClickMode(false)
    this.onExtentChange()
  }

  onLocateButtonClick(): void {
    if (!this.selectedItem) return
    if (this.#clicks && !this.#clicks.isActive) this.#clicks.reclaim()
    else this.setClickMode(!this.#clicks)
  }

  /**
   * Turns clicking locations on or off. When it is off, the coordinates follow the pointer, unless that needs requests.
   */
  private setClickMode(isOn: boolean): void {
    const { nls, locateButton, coordinateInfo } = this
    this.clearMarker()
    this.enableRealtime = !isOn && this.canShowInClient(this.selectedWkid)
    const text = isOn ? nls.hintMessage : this.enableRealtime ? nls.realtimeLabel : ''
    // Phones have no pointer to follow. The center's coordinates are shown right away.
    this.showText(appInfo.isRunInMobile ? '' : String(text))
    locateButton.title = isOn ? nls.disableClick : nls.enableClick
    // If coordinates that follow the pointer were announced, a screen reader would never finish.
    coordinateInfo.ariaLive = isOn ? 'polite' : 'off'
    if (isOn) this.disableWebMapPopup()
    else this.enableWebMapPopup()
  }

  disableWebMapPopup(): void {
    const activate = () => {
      this.setPressed(true)
      return handles(
        this.map.on('click', (event) => this.onMapClick(event)),
        { remove: () => this.setPressed(false) },
      )
    }
    this.#clicks ??= takeClicks(this.map, activate, { node: this.domNode })
  }

  enableWebMapPopup(): void {
    this.#clicks?.remove()
    this.#clicks = null
  }

  private setPressed(isOn: boolean): void {
    this.locateContainer.classList.toggle('coordinate-locate-container-active', isOn)
    this.locateButton.ariaPressed = String(isOn)
  }

  onMapClick({ mapPoint }: Pick<MapPointerEvent, 'mapPoint'>): void {
    if (appInfo.isRunInMobile || !this.selectedItem || !this.#clicks?.isActive) return
    if (this._markerGraphic) this._markerGraphic.setGeometry(mapPoint)
    else this._markerGraphic = this.graphicsLayer.add(this._getMarkerGraphic(mapPoint))
    this.show(mapPoint)
  }

  onMouseMove({ mapPoint }: Pick<MapPointerEvent, 'mapPoint'>): void {
    if (this.enableRealtime && !appInfo.isRunInMobile) this._displayOnClient(mapPoint)
  }

  onExtentChange(): void {
    if (!this.selectedItem || this.state === 'closed') return
    keepInMap(this)
    const { isRunInMobile } = appInfo
    this.locateContainer.style.display = isRunInMobile ? 'none' : 'block'
    this.foldContainer.hidden = this.popMenu!.items.length < 2
    // Reset the readout when switching between the pointer and the center.
    if (isRunInMobile !== this.#showsCenter) this.setClickMode(false)
    this.#showsCenter = isRunInMobile
    this.showCenter()
  }

  private showCenter(): void {
    if (appInfo.isRunInMobile && this.selectedItem && this.state !== 'closed')
      this.show(this.map.visibleCenter)
  }

  _getMarkerGraphic(point: Point): Graphic {
    // The tip of the pin marks the location.
    return new Graphic(point, new PictureMarkerSymbol(pin, 16, 26).setOffset(0, 13))
  }

  private clearMarker(): void {
    this.cancelProjection()
    this.graphicsLayer.clear()
    this._markerGraphic = null
  }
}
