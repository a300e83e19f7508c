import Extent from 'corvane/geometry/Extent'
import type Geometry from 'corvane/geometry/Geometry'
import { geodesicBuffer } from 'corvane/geometry/geometryEngine'
import Point from 'corvane/geometry/Point'
import Polygon from 'corvane/geometry/Polygon'
import Polyline from 'corvane/geometry/Polyline'
import { project } from 'corvane/geometry/projection'
import { metersOf } from 'corvane/geometry/unitCodes'
import Graphic from 'corvane/graphic'
import type { SubmissionKey } from 'corvane/layers/features/submissionKeys'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import goTo from 'corvane/map/goTo'
import { whenProjectable } from 'corvane/map/reproject'
import { areClicksTaken } from 'corvane/map/takeClicks'
import Draw from 'corvane/toolbars/draw'
import Edit from 'corvane/toolbars/edit'
import { getSignedInUser } from 'corvane/unsaved/signedInUsers'
import applicationKey from 'toolkit/applicationKey'
import { after } from 'toolkit/aspect'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import { sanitizeLabel } from 'toolkit/html'
import make from 'toolkit/make'
import topic from 'toolkit/topic'
import type { LiveAppConfig, Position } from '../AppConfig'
import BaseWidget from '../BaseWidget'
import type LayerInfo from '../LayerInfos/LayerInfo'
import LayerInfos from '../LayerInfos/LayerInfos'
import loadStyleColor from '../loadStyleColor'
import overlays from '../overlays'
import PopupAction, { type ButtonInfo } from '../PopupActions/PopupAction'
import LayerVisibilityOverrides from '../utils/LayerVisibilityOverrides'
import textColorOn from '../utils/textColorOn'
import AddressPane from './AddressPane'
import { centerOf, createBuffer, isComplex } from './buffers'
import ClosestInfo from './ClosestInfo'
import createSymbols from './createSymbols'
import DistanceBox from './DistanceBox'
import findLayers from './findLayers'
import type IncidentConfig from './IncidentConfig'
import type { IncidentTexts } from './IncidentTexts'
import template from './IncidentWidget.html?raw'
import type { Tab } from './InfoTab'
import ProximityInfo from './ProximityInfo'
import SummaryInfo from './SummaryInfo'
import showDirections from './showDirections'
import { canStoreIncident, storeIncident, takeStoredIncident } from './storedIncident'
import TabStrip from './TabStrip'
import WeatherInfo from './WeatherInfo'
import type WidgetVariant from './WidgetVariant'
import './css/incident.css'

const infoClasses = {
  summary: SummaryInfo,
  closest: ClosestInfo,
  proximity: ProximityInfo,
  weather: WeatherInfo,
}
const drawTools = [Draw.POINT, Draw.POLYLINE, Draw.POLYGON] as const
const clearIndex = drawTools.length
/** The height of the bar, in pixels. */
const barHeight = 140

/** Shows an incident on the map, and what is around it in tabs. */
export default abstract class IncidentWidget extends BaseWidget<IncidentTexts> {
  static override templateString = template
  static variant: WidgetVariant

  declare config: IncidentConfig
  /** Identifies the record that the current incident was saved as. */
  protected savedAs: SubmissionKey | undefined
  /** The incident and the buffer around it, both in the map's coordinate system. */
  incident: Graphic | null = null
  buffer: Graphic | null = null
  /** The index of the active drawing tool, or -1. */
  tool = -1
  /** All tabs except the first one, which is for the incident itself. */
  tabs: Tab[] = []
  toolbar!: Draw
  private mover!: Edit
  private toolButton: HTMLElement | null = null
  distanceBox!: DistanceBox

  protected lyrBuffer = new GraphicsLayer()
  private lyrIncidents = new GraphicsLayer()
  private symbols!: ReturnType<typeof createSymbols>
  private visibilityOverrides = new LayerVisibilityOverrides()
  private strip!: TabStrip
  private addressPane!: AddressPane
  /** Whether the area around the incident is still being calculated. */
  private isBuffering = false
  /** The geometry that becomes the incident once it can be projected to the map's coordinate system. */
  private pendingGeometry: Geometry | null = null
  /** Whether the browser has stored an incident of this widget. */
  private isStored = false
  /** The user whose incident this is, even after they have signed out. */
  private user = ''
  /**
   * Removes what the widget only has while it is open: its reserved space on the page, and its button in the pop-up.
   */
  private openHandle: Handle | null = null

  get variant(): WidgetVariant {
    return (this.constructor as typeof IncidentWidget).variant
  }

  /** Whether downloads have all fields. */
  get exportsAllFields(): boolean {
    return String(this.config.csvAllFields) === 'true'
  }

  override startup(): void {
    super.startup()
    const { map } = this
    this.domNode.classList.add('kesto-incident')
    this.readConfig()
    this.setColor(this.config.color!)
    void this.findColor()
    // Let pointer events through to the features in the buffer.
    this.lyrBuffer.disableMouseEvents()
    for (const layer of [this.lyrBuffer, this.lyrIncidents]) map.addLayer(layer)
    this.createTabs()
    this.createTools()
    this.own(topic.subscribe('beforeMapDestory', () => this._storeIncidents()))
    this.listen(window, 'pagehide', () => this._storeIncidents())
    // Phones may discard a page in the background without firing another event.
    this.listen(document, 'visibilitychange', () => document.hidden && this._storeIncidents())
    this.listen(window, 'beforeunload', (event) => {
      if (this.incident && !canStoreIncident(...this.getStoreArgs(this.incident))) event.preventDefault()
    })
    void this.watchLayers()
    this.onSignIn()
  }

  override onSignIn(): void {
    // From now on, the incident belongs to the user who has signed in, so delete the copy that was stored before.
    if (this.isStored) takeStoredIncident(this.Incident_Local_Storage_Key)
    this.user = getSignedInUser('').toLowerCase()
    if (!this.incident) this._restoreIncidents()
  }

  /** Changes a copy, because the builder's own record has to stay as it is. */
  private readConfig(): void {
    const { config } = this
    this.config = { ...config, enableRouting: !!config.enableRouting && !!this.directions }
  }

  /** The application's directions widget, unless it is hidden. */
  private get directions() {
    const { widgets = [] } = this.appConfig.widgetPool ?? {}
    return widgets.find(({ name, visible }) => name === 'Directions' && visible !== false)
  }

  override onOpen(): void {
    const { map } = this
    let action = this.addPopupAction()
    // While the user edits features, or turns a phone, the map has another pop-up.
    const moveAction = () => {
      action.destroy()
      action = this.addPopupAction()
    }
    this.openHandle = handles(this.reserveSpace(), after(map, 'setInfoWindow', moveAction), {
      remove: () => action.destroy(),
    })
    this.enableMoving()
    if (this.shownTab) void this.showLayers(this.shownTab)
    this._performAnalysis()
  }

  /** Adds a button to the map's pop-up that uses the selected feature as the incident. */
  private addPopupAction(): PopupAction {
    const { nls, map } = this
    const popupUnion = { [appInfo.isRunInMobile ? 'mobile' : 'bigScreen']: map.infoWindow }
    const buttonInfo: ButtonInfo = {
      label: nls.actionLabel,
      baseClass: 'set-as-incident',
      onClick: (feature) => {
        map.infoWindow.hide()
        if (feature?.geometry) void this.setIncident(feature.geometry)
      },
    }
    const action = new PopupAction({ popupUnion, buttonInfo })
    const updateButton = (feature?: Graphic) => (feature?.geometry ? action.show() : action.hide())
    updateButton(action._selectedFeature)
    action.on('selectionChange', updateButton)
    return action
  }

  /** The incident stays on the map, because directions open in place of this widget. */
  override onClose(): void {
    this._clickIncidentsButton(-1)
    this.mover.deactivate()
    this.openHandle?.remove()
    this.openHandle = null
    this.visibilityOverrides.restore()
  }

  override destroy(): void {
    if (this.destroyed) return
    if (this.started) {
      this._storeIncidents()
      this.onClose()
      this._clear()
      for (const { info } of this.tabs) info?.destroy()
      for (const layer of [this.lyrBuffer, this.lyrIncidents]) this.map.removeLayer(layer)
    }
    super.destroy()
  }

  override onAppConfigChanged(appConfig: LiveAppConfig, reason: string): void {
    this.appConfig = appConfig
    if (reason === 'styleChange') void this.findColor()
  }

  override onReceiveData(_name: string, _widgetId: string, data: unknown): void {
    if ((data as { eventType?: string } | null)?.eventType === 'WebMapChanged') this._storeIncidents()
  }

  // Position

  override setPosition(position: Position, container?: HTMLElement | string): void {
    const bar = overlays.getWidgetPosition('bar')
    if (!bar) {
      const { left, right, top, bottom } = position
      // Some positions have no size.
      const hasWidth = left !== undefined && right !== undefined
      const hasHeight = top !== undefined && bottom !== undefined
      const size = {
        ...(!hasWidth && { width: 'min(760px, 100% - 20px)' }),
        ...(!hasHeight && { height: barHeight }),
      }
      super.setPosition({ ...size, ...position }, container)
      return
    }
    super.setPosition({ ...(this.variant.reservesSpace ? overlays.belowMap : bar), height: barHeight })
    // Minimize a sidebar when the bar opens, but not each time it is positioned.
    const [controller] = this.state === 'closed' ? this.widgetManager.getControllerWidgets() : []
    if (controller) this.widgetManager.minimizeWidget(controller)
  }

  private reserveSpace(): Handle {
    if (!this.variant.reservesSpace || !overlays.getWidgetPosition('bar'))
      return overlays.registerCover(this.domNode)
    const reservation = overlays.reserveBottom(() => this.appConfig.map?.position?.bottom)
    reservation.setHeight(barHeight)
    const updatePosition = ({ left, right }: Position) => {
      if (left !== undefined || right !== undefined) this.setPosition(this.position!)
    }
    return handles(reservation, topic.subscribe('changeMapPosition', updatePosition))
  }

  // Colors

  private async findColor(): Promise<void> {
    const color = await loadStyleColor(this.appConfig, this.config.color)
    if (this.destroyed || color === this.config.color) return
    this.setColor(color)
    if (!this.incident) return
    this.incident.setSymbol(this.symbolOf(this.incident.geometry!))
    this._bufferIncident()
  }

  private setColor(color: string): void {
    this.config.color = color
    this.symbols = createSymbols(color)
    this.domNode.style.setProperty('--incident', color)
    this.domNode.style.setProperty('--on-incident', textColorOn(color))
  }

  private symbolOf({ type }: Geometry) {
    return this.symbols[type === 'polyline' || type === 'polygon' ? type : 'point']
  }

  // Tabs

  private createTabs(): void {
    const { nls, variant, config } = this
    const strip = new TabStrip(this.attached('panelContainer'), variant, this.attached('tabsNode'))
    this.strip = this.own(strip)
    strip.add(nls.incident, this.attached('incidentNode'))
    for (const record of config.tabs) {
      const Info = infoClasses[record.type]
      const tab: Tab = { ...record, updateFlag: false }
      this.tabs.push(tab)
      if (Info) tab.info = new Info(tab, this)
      const { label, layers } = record
      const title = record.type === 'weather' ? nls.weather : sanitizeLabel(label || layers, layers)
      strip.add(title, tab.info?.domNode ?? make('div', 'note', { textContent: nls.defaultTabMsg }))
    }
    strip.on('select', () => this.showTab())
    this._clickTab(0)
  }

  _clickTab(index: number): void {
    this.strip.select(index)
  }

  private get shownTab(): Tab | undefined {
    return this.tabs[this.strip.selected - 1]
  }

  private showTab(): void {
    const { shownTab } = this
    for (const tab of this.tabs) tab.info?.markers.setVisibility(tab === shownTab)
    this.visibilityOverrides.restore()
    if (shownTab) {
      void this.showLayers(shownTab)
      if (this.variant.searchesOnOpen && /closest|proximity/.test(shownTab.type)) shownTab.updateFlag = true
    }
    this._performAnalysis()
  }

  private async showLayers(tab: Tab): Promise<void> {
    if (tab.type === 'summary' && this.variant.keepsSummaryLayersHidden) return
    // The tab itself shows the error.
    await this.layersOf(tab).catch(() => {})
    if (tab === this.shownTab && this.state !== 'closed') this.visibilityOverrides.show(tab.tabLayers ?? [])
  }

  /** Updates the visible tab if necessary. */
  _performAnalysis(): void {
    const { incident, buffer, shownTab: tab } = this
    if (!tab?.info || !incident || !tab.updateFlag || this.isBuffering) return
    tab.updateFlag = false
    tab.info.updateForIncident(incident, buffer)
  }

  /** Updates a tab at once if it is visible, or else when the user opens it. */
  updateTab(tab: Tab): void {
    tab.updateFlag = true
    if (this.state !== 'closed') this._performAnalysis()
  }

  /**
   * Finds the tab's layers, once the map has them. The tab shows which ones are missing, because a layer that wasn't
   * searched must not look empty.
   */
  async layersOf(tab: Tab): Promise<LayerInfo[]> {
    const model = await LayerInfos.getInstance(this.map, this.map.itemInfo)
    const { layers, missing, isReplaced } = findLayers(model.getLayerInfoArray(), tab)
    Object.assign(tab, { tabLayers: layers, missing, isReplaced })
    return layers
  }

  /** Updates the tabs when layers change, because some services respond late. */
  private async watchLayers(): Promise<void> {
    const model = await LayerInfos.getInstance(this.map, this.map.itemInfo).catch(() => null)
    if (model && !this.destroyed) this.own(model.on('layerInfosChanged', () => this.updateTabLayers(model)))
  }

  protected updateTabLayers(model: LayerInfos): void {
    for (const tab of this.tabs) {
      const { tabLayers: previous } = tab
      const { layers } = findLayers(model.getLayerInfoArray(), tab)
      tab.tabLayers = layers
      const isSame = previous?.length === layers.length && layers.every((info) => previous.includes(info))
      if (previous && !isSame) tab.updateFlag = true
    }
    this._performAnalysis()
  }

  /** The name of a tab's download. */
  exportName({ layers, type, tabLayers }: Tab): string {
    return (this.variant.namesFilesById && tabLayers?.[0]?.id) || layers || type
  }

  // Tools

  protected createTools(): void {
    const { nls, variant, config, map } = this
    const { bufferRange: range, distanceUnits } = config
    const start = range.minimum + variant.startOffset
    const distanceBox = new DistanceBox({
      id: `${variant.idPrefix}horizontalSliderDiv`,
      label: config.bufferLabel || nls.buffer_lbl,
      unit: nls[distanceUnits],
      unitName: distanceUnits,
      range,
      value: start > range.maximum ? range.minimum : start,
    })
    this.distanceBox = this.own(distanceBox)
    this.attached('imgContainer').after(distanceBox.domNode)
    distanceBox.on('move', () => this.drawBuffer())
    distanceBox.on('change', () => {
      this.savedAs = undefined
      this._bufferIncident()
    })
    const options = { map, nls, url: config.geocodeService?.url, portalUrl: this.appConfig.portalUrl }
    this.addressPane = this.own(new AddressPane(options, this.attached('div_reverse_geocoding')))
    for (const text of [nls.drawPoint, nls.drawLine, nls.drawPolygon, nls.clear_incidents]) this.addTool(text)
    this.toolbar = new Draw(map, { tooltipOffset: 20, drawTime: 90, node: this.domNode })
    this.own(this.toolbar.on('draw-end', (event) => this._drawIncident(event)))
    this.own(this.toolbar.on('draw-end', () => this.toolButton?.focus()))
    this.own(
      this.toolbar.on('active-change', ({ isReceivingClicks }) =>
        this.highlightTool(isReceivingClicks ? this.tool : -1),
      ),
    )
    this.mover = new Edit(map, { isSuspended: () => areClicksTaken(map) })
    this.own(this.mover.on('graphic-first-move', () => this.addressPane.clear()))
    this.own(
      this.mover.on('graphic-move', ({ transform }) => this.buffer?.getShape()?.setTransform(transform)),
    )
    this.own(this.mover.on('graphic-move-stop', ({ transform }) => this.onMoved(transform)))
  }

  protected addTool(title: string): HTMLButtonElement {
    const container = this.attached('imgContainer')
    const index = container.childElementCount
    const id = `${this.variant.idPrefix}btn${index}`
    const button = make('button', `tool tool${index}`, { type: 'button', id, title, ariaLabel: title })
    if (index < clearIndex) button.ariaPressed = 'false'
    button.addEventListener('click', ({ detail }) => {
      this._clickIncidentsButton(index)
      // Keyboard users select the location on the map, and then return to this button.
      this.toolButton = detail ? null : button
      if (!detail && this.tool === index) this.map.surface.focus()
    })
    container.append(button)
    return button
  }

  _clickIncidentsButton(index: number): void {
    const { toolbar } = this
    if (index === clearIndex) {
      this._clear()
      return
    }
    if (index >= 0 && index === this.tool && !toolbar.isReceivingClicks) {
      toolbar.resume()
      return
    }
    this.tool = index === this.tool ? -1 : index
    const drawing = drawTools[this.tool]
    if (drawing) {
      this._clear()
      toolbar.activate(drawing)
    } else toolbar.deactivate()
  }

  /** Marks the active tool's button. None is marked while another widget has the map's clicks. */
  private highlightTool(pressedIndex: number): void {
    for (const [index, button] of [...this.attached('imgContainer').children].entries()) {
      if (index >= clearIndex) continue
      button.ariaPressed = String(index === pressedIndex)
      button.classList.toggle('btnOn', index === pressedIndex)
    }
  }

  _clear(): void {
    for (const layer of [this.lyrBuffer, this.lyrIncidents]) layer.clear()
    this.mover.deactivate()
    this.incident = this.buffer = this.pendingGeometry = null
    this.drawBuffer()
    this.addressPane.clear()
    for (const { info } of this.tabs) info?.clear()
  }

  // The incident

  /** Replaces the current incident. The geometry can be in any coordinate system. */
  async setIncident(geometry: Geometry, savedAs?: SubmissionKey): Promise<void> {
    const { spatialReference } = this.map
    this.pendingGeometry = geometry
    const shape = geometry instanceof Extent ? Polygon.fromExtent(geometry) : geometry
    const projected = await whenProjectable([shape.spatialReference, spatialReference], () =>
      project(shape, spatialReference),
    )
    if (this.destroyed || this.pendingGeometry !== geometry) return
    this._clear()
    this._drawIncident({ geometry: projected })
    this.savedAs = savedAs
  }

  _drawIncident({ geometry }: { geometry: Geometry }): void {
    this.incident = this.lyrIncidents.add(new Graphic(geometry, this.symbolOf(geometry)))
    this._clickIncidentsButton(-1)
    this.enableMoving()
    this.updateSurroundings()
  }

  /**
   * Lets the user drag a point or line. An area can't be dragged, because users would move it when they pan the map.
   */
  private enableMoving(): void {
    const { incident, mover } = this
    const { geometry } = incident ?? {}
    if (geometry instanceof Point || geometry instanceof Polyline) mover.activate(Edit.MOVE, incident!)
  }

  private onMoved({ dx, dy }: { dx?: number; dy?: number }): void {
    this.buffer?.getShape()?.setTransform(null)
    if (dx || dy) this.updateSurroundings()
  }

  private updateSurroundings(): void {
    const geometry = this.incident!.geometry
    this.savedAs = undefined
    this._bufferIncident()
    if (geometry instanceof Point) this.addressPane.showAddress(geometry)
  }

  /** Calculates the area around the incident again, and updates the tabs. */
  _bufferIncident(): void {
    if (!this.incident) return
    for (const tab of this.tabs) tab.updateFlag = true
    this.drawBuffer(() => {
      if (this.buffer) this._locateBuffer(this.buffer.geometry as Polygon)
      this._performAnalysis()
    })
  }

  /** Draws the buffer. This is also called while the slider moves. */
  private drawBuffer(onDone = () => {}): void {
    const { incident, distanceBox, config } = this
    const panels = this.attached('panelContainer')
    this.stopLoading(panels)
    this.isBuffering = false
    if (!incident) return
    const { value } = distanceBox
    const geometry = incident.geometry!
    const unit = config.distanceSettings[config.distanceUnits]
    const finish = (area: Polygon | null) => {
      this.isBuffering = false
      this.showBuffer(geometry, area)
      onDone()
    }
    if (!(value > 0)) finish(null)
    else if (!isComplex(geometry)) finish(geodesicBuffer(geometry, value, unit))
    else {
      this.isBuffering = true
      void this.load((signal) => createBuffer(geometry, value, unit, signal), finish, panels)
    }
  }

  private showBuffer(geometry: Geometry, bufferArea: Polygon | null): void {
    const { symbols } = this
    const area = bufferArea ?? (geometry instanceof Polygon ? geometry : null)
    const symbol = bufferArea ? symbols.buffer : symbols.polygon
    if (!area) this.lyrBuffer.clear()
    this.buffer = area && (this.buffer?.setGeometry(area).setSymbol(symbol) ?? new Graphic(area, symbol))
    if (this.buffer) this.lyrBuffer.add(this.buffer)
  }

  /** Moves the map only if the area isn't completely visible, or looks too small. */
  _locateBuffer(area: Polygon): void {
    const { map } = this
    const extent = area.getExtent()!
    const isLarge = extent.getWidth() > map.visibleExtent.getWidth() / 8
    if (!isLarge || !map.showsAllOf(extent)) this.goTo(extent.expand(1.2))
  }

  zoomToLocation(point: Point): void {
    this.goTo(point)
  }

  private goTo(geometry: Geometry): void {
    if (this.state === 'closed') return
    goTo(this.map, geometry).catch((error) => {
      if (!this.map.destroyed) console.error(error)
    })
  }

  // Directions

  routeToIncident(point: Point): void {
    const { directions } = this
    const geometry = this.incident?.geometry
    if (!geometry || !directions) return
    // Directions can't start at a line or an area.
    const start = geometry instanceof Point ? geometry : ''
    const stops = this.variant.startsAtIncident ? [start, point] : [point, centerOf(geometry)]
    void showDirections(this.openWidgetById(directions.id!), stops)
  }

  // Storing the incident

  private get Incident_Local_Storage_Key(): string {
    return `${this.name}_incident_${this.id}_${applicationKey()}${this.user && ` ${this.user}`}`
  }

  _storeIncidents(): void {
    if (this.incident) this.isStored = storeIncident(...this.getStoreArgs(this.incident))
    // The browser may have restored this page from its cache after the incident was stored.
    else if (this.isStored) takeStoredIncident(this.Incident_Local_Storage_Key)
    this.publishData({ eventType: 'WebMapChangedACK' })
  }

  private getStoreArgs({ geometry }: Graphic): Parameters<typeof storeIncident> {
    const { buffer, distanceBox, config, savedAs } = this
    const [buffer_dist, unit] = [distanceBox.value, config.distanceUnits]
    const state = { hasBuffer: !!buffer, buffer_dist, unit, savedAs }
    return [this.Incident_Local_Storage_Key, geometry!, state]
  }

  /** Restores the stored incident. If the unit has changed, the distance is converted. */
  _restoreIncidents(): void {
    const stored = takeStoredIncident(this.Incident_Local_Storage_Key)
    if (!stored) return
    const { distanceSettings: codes, distanceUnits } = this.config
    const currentMeters = metersOf(codes[distanceUnits])!
    const meters = metersOf(codes[stored.unit as typeof distanceUnits]) ?? currentMeters
    const value = (stored.buffer_dist * meters) / currentMeters
    if (Number.isFinite(value)) this.distanceBox.setValue(Math.round(value * 100) / 100)
    this.setIncident(stored.geometry, stored.savedAs).catch((error) => console.warn(error))
  }
}
