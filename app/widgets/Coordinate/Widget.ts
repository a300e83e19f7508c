import config from 'corvane/config'
import type Geometry from 'corvane/geometry/Geometry'
import type Point from 'corvane/geometry/Point'
import Graphic from 'corvane/graphic'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type { ExtentChange, MapPointerEvent } from 'corvane/map'
import type { CancellablePromise } from 'corvane/request'
import SpatialReference from 'corvane/SpatialReference'
import PictureMarkerSymbol from 'corvane/symbols/PictureMarkerSymbol'
import ProjectParameters from 'corvane/tasks/ProjectParameters'
import portalUtils from 'kesto/portalUtils'
import { pausePopups, resumePopups } from 'kesto/utils/popups'
import { getPositionStyle } from 'kesto/utils/position'
import { findBaseMapSystem, systemOfMap } from './baseMapSystem'
import pin from './images/corvaneGreenPin16x26.png'
import { isGridReference, type OutputSystem, readWkid } from './OutputSystem'
import Readout from './Readout'
import SystemMenu, { type SystemItem } from './SystemMenu'

/** Pixels that the bar keeps from the map's edge. */
const margin = 5

/** Tells the coordinates under the pointer, of a click, or on a phone of the map's centre. */
export default class Widget extends Readout {
  static override baseClass = 'kesto-widget-coordinate'

  selectedTfWkid: number | null = null
  forward = false
  popMenu: SystemMenu | null = null
  graphicsLayer = new GraphicsLayer()
  _markerGraphic: Graphic | null = null
  enableRealtime = false
  _configured = false

  private locateContainer = this.attached('locateContainer')
  private locateButton = this.attached('locateButton')
  private infoMenu = this.attached('coordinateInfoMenu')
  private menuContainer = this.attached('coordinateMenuContainer')
  private foldContainer = this.attached('foldContainer')
  private foldableNode = this.attached('foldableNode')
  #isSearching = false
  #projection: CancellablePromise<Geometry[]> | null = null
  /** As it does on a phone. */
  #tellsMiddle = false

  override postCreate(): void {
    super.postCreate()
    const { map, graphicsLayer } = this
    this.attached('coordinateBackground').classList.add('coordinate-background')
    this.own(map.on('extent-change', (event) => this.onExtentChange(event)))
    this.own(map.on('mouse-move', (event) => this.onMouseMove(event)))
    this.own(map.on('click', (event) => this.onMapClick(event)))
    // Who has no pointer marks the middle of the map.
    this.own(
      map.on('key-down', ({ key }) => {
        if (key === 'Enter') this.onMapClick({ mapPoint: map.extent.getCenter() })
      }),
    )
    this.listen(this.locateButton, 'click', () => this.onLocateButtonClick())
    this.listen(this.foldContainer, 'click', () => this.onFoldContainerClick())
    const isElsewhere = ({ target }: Event) => !this.domNode.contains(target as Node)
    this.listen(document, 'pointerdown', (event) => isElsewhere(event) && this.showMenu(false), {
      capture: true,
    })
    map.addLayer(graphicsLayer)
    this.own({ remove: () => map.removeLayer(graphicsLayer) })
  }

  override startup(): void {
    super.startup()
    this._mapWkid = this.selectedWkid = readWkid(this.map.spatialReference.wkid) ?? 0
    this.foldableNode.style.display = this.configuredSystems.length > 1 ? 'inline-block' : 'none'
  }

  override onOpen(): void {
    if (this.selectedItem) this.onExtentChange(this.map)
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

  private get configuredSystems(): OutputSystem[] {
    return (this.config['spatialReferences'] ?? []) as OutputSystem[]
  }

  private async findSystems(): Promise<void> {
    if (this.#isSearching) return
    this.#isSearching = true
    const systems = await this._processData().catch((error) => {
      console.error(error)
      return systemOfMap(this.map)
    })
    this.#isSearching = false
    if (!this.destroyed && this.state !== 'closed') this.initPopMenu(systems)
  }

  /** The configured systems, else the base map's own. */
  async _processData(): Promise<OutputSystem[] | OutputSystem> {
    this._configured = this.configuredSystems.length > 0
    if (this._configured) return this.configuredSystems
    return findBaseMapSystem(this.map, await portalUtils.getUnits(this.appConfig.portalUrl ?? ''))
  }

  initPopMenu(systems: OutputSystem[] | OutputSystem): void {
    this.popMenu = this.own(new SystemMenu(String(this.nls['systems'])))
    this.popMenu.on('choose', (item) => this.onClickMenu(item))
    this.popMenu.on('leave', () => this.showMenu(false))
    this.popMenu.placeAt(this.attached('coordinateMenu'))
    for (const system of [systems].flat())
      this.addMenuItem(
        system.label,
        readWkid(system.wkid) ?? 0,
        system.outputUnit,
        readWkid(system.transformationWkid),
        String(system.transformForward) === 'true',
        system.options,
      )
    this.select(this.popMenu.items[0]!)
  }

  addMenuItem(
    name: string,
    wkid: number,
    outputUnit: string,
    tfWkid: number | null,
    forward: boolean,
    options: OutputSystem['options'],
  ): void {
    const item = { name, wkid, outputUnit, tfWkid, forward, options }
    this.popMenu!.addItem(item, this.getStatusString(false, name, wkid), this._unitToNls(outputUnit))
  }

  /** What the menu calls a system; that it is selected shows by its look. */
  getStatusString(_isSelected: boolean, name: string, wkid: number): string {
    return name || String(wkid)
  }

  onClickMenu(item: SystemItem): void {
    this.select(item)
    this.showMenu(false)
  }

  private select(item: SystemItem): void {
    if (this.selectedItem) this.popMenu!.mark(this.selectedItem, false)
    this.popMenu!.mark(item, true)
    this.selectedItem = item
    this.selectedWkid = item.wkid
    this.selectedTfWkid = item.tfWkid
    this.forward = item.forward
    // Another system has texts of another length.
    delete this.coordinateInfo.dataset['widest']
    this._adjustCoordinateInfoUI()
  }

  _adjustCoordinateInfoUI(): void {
    this.showClickMode(false)
    this.onExtentChange(this.map)
  }

  onLocateButtonClick(): void {
    this.showMenu(false)
    if (this.selectedItem) this.showClickMode(!this.isClickMode)
  }

  private get isClickMode(): boolean {
    return this.locateButton.ariaPressed === 'true'
  }

  /** Without it the readout follows the pointer, or rests where that would take requests. */
  private showClickMode(isOn: boolean): void {
    const { nls, locateButton, coordinateInfo } = this
    this.forgetClick()
    this.enableRealtime = !isOn && this.canShowInClient(this.selectedWkid)
    const text = isOn ? nls['hintMessage'] : this.enableRealtime ? nls['realtimeLabel'] : ''
    this.write(String(text))
    this.infoMenu.classList.toggle('coordinate-info-menu-empty', !text)
    this.locateContainer.classList.toggle('coordinate-locate-container-active', isOn)
    locateButton.ariaPressed = String(isOn)
    locateButton.title = String(isOn ? nls['disableClick'] : nls['enableClick'])
    // What follows the pointer would never let a screen reader finish.
    coordinateInfo.ariaLive = isOn ? 'polite' : 'off'
    if (isOn) this.disableWebMapPopup()
    else this.enableWebMapPopup()
  }

  disableWebMapPopup(): void {
    pausePopups(this.map, this)
  }

  enableWebMapPopup(): void {
    resumePopups(this.map, this)
  }

  onMapClick({ mapPoint }: Pick<MapPointerEvent, 'mapPoint'>): void {
    if (appInfo.isRunInMobile || !this.selectedItem || !this.isClickMode) return
    if (this._markerGraphic) this._markerGraphic.setGeometry(mapPoint)
    else this._markerGraphic = this.graphicsLayer.add(this._getMarkerGraphic(mapPoint))
    this.show(mapPoint)
  }

  onMouseMove({ mapPoint }: Pick<MapPointerEvent, 'mapPoint'>): void {
    if (this.enableRealtime && !appInfo.isRunInMobile) this._displayOnClient(mapPoint)
  }

  onExtentChange({ extent }: Pick<ExtentChange, 'extent'>): void {
    if (!this.selectedItem || this.state === 'closed') return
    this.stayInMap()
    const { isRunInMobile } = appInfo
    this.locateContainer.style.display = isRunInMobile ? 'none' : 'block'
    this.foldContainer.hidden = this.popMenu!.items.length < 2
    // From the pointer to the middle or back, the readout begins anew.
    if (isRunInMobile !== this.#tellsMiddle) this.showClickMode(false)
    this.#tellsMiddle = isRunInMobile
    if (!isRunInMobile) return
    this.showMenu(false)
    this.show(extent.getCenter())
  }

  private show(point: Point): void {
    this.infoMenu.classList.remove('coordinate-info-menu-empty')
    if (this.canShowInClient(this.selectedWkid)) this._displayOnClient(point)
    else void this._projectMapPoint(point)
  }

  /** A bar that would reach over the map's edge is held by that edge instead. */
  private stayInMap(): void {
    const { position, domNode } = this
    if ('left' in position === 'right' in position) return
    const { left, right } = getPositionStyle(position)
    Object.assign(domNode.style, { left, right })
    const [bar, map] = this.boxes()
    const isAtLeft = 'left' in position !== isRTL
    if (isAtLeft && bar.right + margin >= map.right)
      Object.assign(domNode.style, { left: 'auto', right: `${margin}px` })
    else if (!isAtLeft && bar.left <= map.left)
      Object.assign(domNode.style, { left: `${margin}px`, right: 'auto' })
  }

  private boxes(): [bar: DOMRect, map: DOMRect] {
    return [this.domNode.getBoundingClientRect(), this.map.root.getBoundingClientRect()]
  }

  /** Only the answer to the last question is written. */
  async _projectMapPoint(point: Point): Promise<void> {
    const { selectedItem, selectedWkid, selectedTfWkid } = this
    const { options } = selectedItem!
    const parameters = new ProjectParameters()
    parameters.geometries = [point.normalize()]
    const isOnGeographic = options.isProjectedCS && options.isGeographicUnit
    parameters.outSR = new SpatialReference((isOnGeographic && options.spheroidCS) || selectedWkid)
    if (selectedTfWkid) {
      parameters.transformation = { wkid: selectedTfWkid }
      parameters.transformForward = this.forward
    }
    this.forgetProjection()
    this.write(String(this.nls['computing']))
    const service = config.defaults.geometryService
    if (!service) {
      this.onProjectError(new Error('There is no geometry service to project with.'))
      return
    }
    const projection = service.project(parameters)
    this.#projection = projection
    try {
      const geometries = await projection
      if (projection === this.#projection) this.onProjectComplete(selectedWkid, geometries)
    } catch (error) {
      if (projection === this.#projection) this.onProjectError(error as Error)
    }
  }

  onProjectComplete(wkid: number, [point]: Geometry[]): void {
    if (wkid !== this.selectedWkid || !this.selectedItem) return
    const { outputUnit: unit, options } = this.selectedItem
    const { x, y } = point as Point
    // Where a system ends there are no numbers.
    if (!Number.isFinite(x + y)) this.write(String(this.nls['projectError']))
    else if (isGridReference(unit)) this._displayUsngOrMgrs(unit, y, x)
    else if (options.isGeographicUnit) this._displayDegOrDms(unit, y, x)
    else this._displayProject(unit, y, x)
  }

  onProjectError(error: Error): void {
    console.error(error)
    this.write(String(this.nls['projectError']))
  }

  _getMarkerGraphic(point: Point): Graphic {
    // The pin's tip is the place.
    return new Graphic(point, new PictureMarkerSymbol(pin, 16, 26).setOffset(0, 13))
  }

  private forgetProjection(): void {
    this.#projection?.cancel()
    this.#projection = null
  }

  private forgetClick(): void {
    this.forgetProjection()
    this.graphicsLayer.clear()
    this._markerGraphic = null
  }

  onFoldContainerClick(): void {
    this.showMenu(!this.isMenuOpen)
  }

  private get isMenuOpen(): boolean {
    return this.menuContainer.classList.contains('display-coordinate-menu')
  }

  private showMenu(isOpen: boolean): void {
    const { menuContainer, foldableNode } = this
    if (isOpen === this.isMenuOpen) return
    if (!isOpen && menuContainer.contains(document.activeElement)) foldableNode.focus()
    menuContainer.classList.toggle('display-coordinate-menu', isOpen)
    foldableNode.ariaExpanded = String(isOpen)
    if (!isOpen) return
    // It opens to where there is more room.
    const [bar, map] = this.boxes()
    menuContainer.classList.toggle('opens-down', bar.top - map.top < map.bottom - bar.bottom)
    menuContainer.classList.toggle('opens-left', bar.left - map.left > map.right - bar.right)
    this.selectedItem?.domNode.focus()
  }
}
