import type Point from 'corvane/geometry/Point'
import Graphic from 'corvane/graphic'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type { MapPointerEvent } from 'corvane/map'
import takeClicks, { type Clicks } from 'corvane/map/takeClicks'
import PictureMarkerSymbol from 'corvane/symbols/PictureMarkerSymbol'
import room from 'kesto/room'
import { after } from 'toolkit/aspect'
import { handles } from 'toolkit/Handle'
import pin from './images/corvaneGreenPin16x26.png'
import Readout from './Readout'
import stayInMap from './stayInMap'

/** Tells the coordinates under the pointer, of a click, or on a phone of the middle of what is seen. */
export default class Widget extends Readout {
  static override baseClass = 'kesto-widget-coordinate'

  graphicsLayer = new GraphicsLayer()
  _markerGraphic: Graphic | null = null
  enableRealtime = false

  private locateContainer = this.attached('locateContainer')
  private locateButton = this.attached('locateButton')
  /** As it does on a phone. */
  #tellsMiddle = false
  /** There while places are told that are clicked. */
  #clicks: Clicks | null = null

  override postCreate(): void {
    super.postCreate()
    const { map, graphicsLayer } = this
    this.attached('coordinateBackground').classList.add('coordinate-background')
    this.own(map.on('extent-change', () => this.onExtentChange()))
    this.own(map.on('mouse-move', (event) => this.onMouseMove(event)))
    // Who has no pointer marks the middle of the map.
    this.own(
      map.on('key-down', ({ key }) => {
        if (key === 'Enter') this.onMapClick({ mapPoint: map.seenMiddle })
      }),
    )
    // Which tells of a move itself, at its end.
    this.own(after(map, 'coverChanged', () => map.isMoving || this.tellMiddle()))
    this.listen(this.locateButton, 'click', () => this.onLocateButtonClick())
    map.addLayer(graphicsLayer)
    this.own({ remove: () => map.removeLayer(graphicsLayer) })
    this.own(room.standFree(this.domNode))
  }

  override onOpen(): void {
    if (this.selectedItem) this.onExtentChange()
    else void this.findSystems()
  }

  override onClose(): void {
    if (this.selectedItem) this.showClickMode(false)
  }

  override destroy(): void {
    this.forgetClick()
    this.enableWebMapPopup()
    super.destroy()
  }

  override _adjustCoordinateInfoUI(): void {
    super._adjustCoordinateInfoUI()
    this.showClickMode(false)
    this.onExtentChange()
  }

  onLocateButtonClick(): void {
    if (!this.selectedItem) return
    if (this.#clicks && !this.#clicks.areMine) this.#clicks.takeAgain()
    else this.showClickMode(!this.#clicks)
  }

  /** Without it the readout follows the pointer, or rests where that would take requests. */
  private showClickMode(isOn: boolean): void {
    const { nls, locateButton, coordinateInfo } = this
    this.forgetClick()
    this.enableRealtime = !isOn && this.canShowInClient(this.selectedWkid)
    const text = isOn ? nls.hintMessage : this.enableRealtime ? nls.realtimeLabel : ''
    // A phone has no pointer to follow: the middle's place comes at once.
    this.write(appInfo.isRunInMobile ? '' : String(text))
    locateButton.title = isOn ? nls.disableClick : nls.enableClick
    // What follows the pointer would never let a screen reader finish.
    coordinateInfo.ariaLive = isOn ? 'polite' : 'off'
    if (isOn) this.disableWebMapPopup()
    else this.enableWebMapPopup()
  }

  disableWebMapPopup(): void {
    const begin = () => {
      this.press(true)
      return handles(
        this.map.on('click', (event) => this.onMapClick(event)),
        { remove: () => this.press(false) },
      )
    }
    this.#clicks ??= takeClicks(this.map, begin, { node: this.domNode })
  }

  enableWebMapPopup(): void {
    this.#clicks?.remove()
    this.#clicks = null
  }

  private press(isOn: boolean): void {
    this.locateContainer.classList.toggle('coordinate-locate-container-active', isOn)
    this.locateButton.ariaPressed = String(isOn)
  }

  onMapClick({ mapPoint }: Pick<MapPointerEvent, 'mapPoint'>): void {
    if (appInfo.isRunInMobile || !this.selectedItem || !this.#clicks?.areMine) return
    if (this._markerGraphic) this._markerGraphic.setGeometry(mapPoint)
    else this._markerGraphic = this.graphicsLayer.add(this._getMarkerGraphic(mapPoint))
    this.show(mapPoint)
  }

  onMouseMove({ mapPoint }: Pick<MapPointerEvent, 'mapPoint'>): void {
    if (this.enableRealtime && !appInfo.isRunInMobile) this._displayOnClient(mapPoint)
  }

  onExtentChange(): void {
    if (!this.selectedItem || this.state === 'closed') return
    stayInMap(this)
    const { isRunInMobile } = appInfo
    this.locateContainer.style.display = isRunInMobile ? 'none' : 'block'
    this.foldContainer.hidden = this.popMenu!.items.length < 2
    // From the pointer to the middle or back, the readout begins anew.
    if (isRunInMobile !== this.#tellsMiddle) this.showClickMode(false)
    this.#tellsMiddle = isRunInMobile
    this.tellMiddle()
  }

  private tellMiddle(): void {
    if (appInfo.isRunInMobile && this.selectedItem && this.state !== 'closed') this.show(this.map.seenMiddle)
  }

  _getMarkerGraphic(point: Point): Graphic {
    // The pin's tip is the place.
    return new Graphic(point, new PictureMarkerSymbol(pin, 16, 26).setOffset(0, 13))
  }

  private forgetClick(): void {
    this.forgetProjection()
    this.graphicsLayer.clear()
    this._markerGraphic = null
  }
}
