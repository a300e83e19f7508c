import config from 'corvane/config'
import InfoWindow from 'corvane/controls/InfoWindow'
import PopupMobile from 'corvane/controls/PopupMobile'
import Extent from 'corvane/geometry/Extent'
import type { ExtentJSON, PointJSON } from 'corvane/geometry/Geometry'
import Point from 'corvane/geometry/Point'
import IdentityManager from 'corvane/IdentityManager'
import InfoTemplate from 'corvane/InfoTemplate'
import type InfoWindowBase from 'corvane/InfoWindowBase'
import ServiceError from 'corvane/io/ServiceError'
import type Layer from 'corvane/layers/layer'
import type CorvaneMap from 'corvane/map'
import type { MapOptions as CorvaneMapOptions } from 'corvane/map'
import { areClicksTaken } from 'corvane/map/takeClicks'
import type { WebMapResponse } from 'corvane/orlune/utils'
import loadLayerClass, { isSupported } from 'corvane/orlune/webMap/loadLayerClass'
import GeometryService from 'corvane/tasks/GeometryService'
import resumeWork from 'corvane/unsaved/resumeWork'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import { stripHTML } from 'toolkit/html'
import Loading from 'toolkit/Loading'
import topic from 'toolkit/topic'
import { createWebMap } from './utils/layers'
import { getPositionStyle } from './utils/position'
import { isEqual } from './utils/values'
import './css/map.css'
import type { LiveAppConfig, MapOptions, Position } from './AppConfig'
import AppStateManager, { type AppState, stateOf } from './AppStateManager'
import type { UrlParams } from './ConfigLoader'
import Message from './controls/Message'
import LayerInfos from './LayerInfos/LayerInfos'
import MapUrlParamsHandler from './MapUrlParamsHandler'
import overlays from './overlays'
import PopupManager from './PopupManager'
import portalUrlUtils from './portalUrlUtils'
import preparePrinting from './printPage'
import { type PageState, provideState, reopened } from './reopenPage'
import showFailedLayers from './showFailedLayers'
import tokenUtils from './tokenUtils'

/** The two pop-ups that every map has, for phones and for larger pages. */
export interface PopupUnion {
  mobile?: PopupMobile
  bigScreen?: InfoWindowBase
}

interface LayerConfig {
  type: string
  url: string
  label?: string
  icon?: string
  isOperationalLayer?: boolean
  infoTemplate?: { title: string; content: string; width?: number; height?: number }
  [option: string]: unknown
}

/** If the URL has one of these parameters, it sets the view, and restoring the last visit isn't offered. */
const viewParameters = ['extent', 'center', 'marker', 'find', 'query', 'scale', 'level']

let instance: MapManager | undefined

const openPopups = new WeakMap<CorvaneMap, Set<InfoWindowBase>>()

/**
 * Shows a pop-up above the tools, which are above the map. For this, the map has no stacking context while one is open.
 */
function raiseWhileOpen(popup: InfoWindowBase, map: CorvaneMap): Handle {
  const popups = openPopups.get(map) ?? new Set()
  openPopups.set(map, popups)
  const createHandler = (change: 'add' | 'delete') => () => {
    popups[change](popup)
    map.root.style.zIndex = popups.size ? 'auto' : '0'
  }
  return handles(popup.on('show', createHandler('add')), popup.on('hide', createHandler('delete')))
}

/** The single owner of the application's map. */
export default class MapManager {
  appConfig: LiveAppConfig
  urlParams: UrlParams
  mapDivId: string
  id: string
  map?: CorvaneMap
  mapPosition: Position = {}
  isMobileInfoWindow = false
  layerInfosObj?: LayerInfos
  appStateManager: AppStateManager
  popupManager: PopupManager
  nls = kestoNls
  loading?: Loading<WebMapResponse>
  _mapInfoWindow?: InfoWindowBase
  _mapMobileInfoWindow?: PopupMobile
  #hadMap = false
  /** The levels that the map was created with. */
  #levels: MapOptions['lods']
  /** Whether the state of the last visit still has to be checked. Until then, it must not be overwritten. */
  #isStateUnread = false
  /** Windows that tools have opened instead of the map's own pop-ups. The last one is used. */
  #toolWindows: InfoWindowBase[] = []

  static getInstance(
    options?: { appConfig: LiveAppConfig; urlParams: UrlParams },
    mapDivId?: string,
  ): MapManager {
    return (instance ??= new MapManager(options!, mapDivId!))
  }

  constructor(
    { appConfig, urlParams }: { appConfig: LiveAppConfig; urlParams: UrlParams },
    mapDivId: string,
  ) {
    this.appConfig = appConfig
    this.urlParams = urlParams
    this.mapDivId = this.id = mapDivId
    this.appStateManager = AppStateManager.getInstance(urlParams as Record<string, string>)
    this.popupManager = PopupManager.getInstance(this)
    topic.subscribe('appConfigChanged', (config, reason, changed) =>
      this.onAppConfigChanged(config, reason, changed),
    )
    topic.subscribe('changeMapPosition', (position: Position) => this.onChangeMapPosition(position))
    topic.subscribe('syncExtent', (record: { extent: ExtentJSON }) => this.onSyncExtent(record))
    window.addEventListener('resize', () => this.onWindowResize())
    preparePrinting(() => ({ title: stripHTML(this.appConfig.title), map: this.map }))
    provideState(() => this.getPageState())
    // Phones don't fire "beforeunload", and often never return to a page that was hidden.
    window.addEventListener('beforeunload', () => this.onBeforeUnload())
    window.addEventListener('pagehide', () => this.onBeforeUnload())
    document.addEventListener('visibilitychange', () => {
      if (document.visibilityState === 'hidden') this.onBeforeUnload()
    })
  }

  private get element(): HTMLElement {
    return document.getElementById(this.mapDivId)!
  }

  showMap(): void {
    console.time('Load Map')
    this.loading?.end()
    const { map } = this.appConfig
    if (map['3D']) this.reportError(new Error(this.nls.mapManager.no3D))
    else if (map.itemId) {
      this.loading = new Loading(
        this.element,
        (signal) => this.createMap(signal),
        (response) => this.initializeMap(response),
      )
      void this.loading.run()
    } else console.error('No webmap found. Please set map.itemId in config.json.')
  }

  private reportError(error: Error): void {
    console.error(error)
    new Message({ text: error.message })
    topic.publish('mapCreatedFailed')
  }

  private async createMap(signal: AbortSignal): Promise<WebMapResponse> {
    const { map: mapConfig, bingMapsKey } = this.appConfig
    this.setDefaultServices()
    IdentityManager.allowPrompts()
    let mapOptions: Record<string, unknown> = {}
    try {
      mapOptions = this.prepareOptions()
      const response = await createWebMap(mapConfig.portalUrl!, mapConfig.itemId!, this.mapDivId, {
        mapOptions,
        bingMapsKey,
        usePopupManager: true,
        baseLayers: structuredClone(reopened?.baseLayers) ?? undefined,
        signal,
      })
      if (signal.aborted) response.map.destroy()
      return response
    } catch (error) {
      // A configured info window that no map uses would stay on the page.
      const infoWindow = mapOptions['infoWindow'] as InfoWindow | undefined
      if (!infoWindow?.map) infoWindow?.destroy()
      if (!signal.aborted) topic.publish('mapCreatedFailed')
      tokenUtils.signOutIfRefused(error)
      throw new Error(this.getErrorMessage(error as Error), { cause: error })
    }
  }

  private getErrorMessage(error: Error): string {
    const { notCreated, noMap } = this.nls.mapManager
    // Portals respond with these codes if they don't have the item, or not for this user.
    const isRefused = error instanceof ServiceError && [400, 403, 404, 498, 499].includes(Number(error.code))
    return isRefused
      ? notCreated.replace('${map}', () => this.appConfig.map.itemId!)
      : noMap.replace('${reason}', () => error.message)
  }

  private initializeMap(response: WebMapResponse): void {
    const { map, itemInfo } = response
    map.hideZoomSlider()
    map.infoWindow.resize(270, 316)
    Object.assign(map, { itemId: this.appConfig.map.itemId, itemInfo, webMapResponse: response })
    map.enableSnapping()
    map.root.style.zIndex = '0'
    this.#isStateUnread = true
    this.publish(map)
    setTimeout(async () => {
      await this.checkSavedState()
      if (map === this.map) this.#isStateUnread = false
    }, 500)
    this.addUpdateIndicator(map)
    showFailedLayers(map, response.errors)
  }

  /** Sets the application's services as the map API's defaults. */
  private setDefaultServices(): void {
    const { defaults } = config
    const { geometryService, map } = this.appConfig
    if (geometryService && defaults.geometryService?.url !== geometryService)
      defaults.geometryService = new GeometryService(geometryService)
    defaults.geoRSSService ||= `${portalUrlUtils.getStandardPortalUrl(map.portalUrl ?? '')}/sharing/rest/rss`
  }

  /** Converts the configured options to those that the map expects, without changing them. */
  private prepareOptions(): Record<string, unknown> {
    const configured = (this.appConfig.map.mapOptions ??= {})
    if (!configured.lods?.length) delete configured.lods
    this.#levels = configured.lods
    const options: Record<string, unknown> = { ...configured, isZoomSlider: false }
    const { extent, center, infoWindow } = configured as MapOptions
    if (extent) options['extent'] = new Extent(extent)
    if (center && !Array.isArray(center)) options['center'] = new Point(center as PointJSON)
    Object.assign(options, this.splitView(configured))
    if (infoWindow) {
      const node = document.createElement('div')
      this.element.append(node)
      const control = new InfoWindow(infoWindow, node)
      // Starting the pop-up also hides it until there is a map.
      control.startup()
      options['infoWindow'] = control
    }
    return options
  }

  /**
   * Separates the zoom level and scale in the URL from the configured ones, which they have replaced in the options.
   * The first view uses those from the URL, and the home view the configured ones.
   */
  private splitView({ zoom, scale }: MapOptions): Partial<CorvaneMapOptions> {
    const { urlParams, appConfig, appStateManager } = this
    const firstView = reopened?.view ?? MapUrlParamsHandler.getInitialView(urlParams)
    if (!['scale', 'level', 'zoom'].some((name) => name in urlParams)) return { firstView }
    const stored = appStateManager.rawAppConfig?.map
    const storedOptions = stored?.itemId === appConfig.map.itemId ? stored?.mapOptions : undefined
    return {
      zoom: storedOptions?.zoom,
      scale: storedOptions?.scale,
      firstView: reopened?.view ?? { zoom, scale, ...firstView },
    }
  }

  private getPageState(): PageState {
    const { map, layerInfosObj } = this
    if (!map) return {}
    const { extent, layers } = stateOf(map, layerInfosObj)
    const { cover } = map.intendedView
    return { view: { extent, cover }, layers, baseLayers: map.selectedBasemap ?? reopened?.baseLayers }
  }

  private publish(map: CorvaneMap): void {
    globalThis._viewerMap = map
    MapUrlParamsHandler.postProcessUrlParams(this.urlParams, map)
    const isSame = map === this.map
    if (!isSame) console.timeEnd('Load Map')
    if (!isSame && !tokenUtils.isInConfigOrPreviewWindow()) resumeWork(map)
    const isFirst = !this.#hadMap
    this.#hadMap = true
    this.map = map
    this.resetInfoWindow(!isSame)
    if (isFirst) topic.publish('mapLoaded', map)
    else {
      console.info('map changed.')
      topic.publish('mapChanged', map)
    }
  }

  private async checkSavedState(): Promise<void> {
    const { map } = this
    if (!map) return
    const hasRequestedView = !!reopened || viewParameters.some((name) => name in this.urlParams)
    try {
      const layerInfos = await LayerInfos.getInstance(map, map.itemInfo)
      if (map !== this.map) return
      this.layerInfosObj = layerInfos
      layerInfos.restoreState({ layerOptions: reopened?.layers ?? null })
      if (hasRequestedView || !this.appConfig.keepAppState) return
      const state = await this.appStateManager.getPfbAppState()
      if (wouldChange(map, layerInfos, state)) this.offerToRestore(map, state).catch(console.error)
    } catch (error) {
      console.error(error)
    }
  }

  /** Asks whether to restore the last visit's state. The dialog is loaded on demand, because few visits need it. */
  private async offerToRestore(map: CorvaneMap, state: AppState): Promise<void> {
    const { default: AppStatePopup } = await import('./controls/AppStatePopup')
    if (map !== this.map) return
    const prompt = new AppStatePopup({
      nls: this.nls.appState,
    })
    prompt.placeAt(kestoConfig.mainPageId)
    prompt.on('applyAppState', () => {
      if (map !== this.map) return
      this.layerInfosObj?.restoreState({ layerOptions: state.layers ?? null })
      if (state.extent) void map.setExtent(state.extent)
      this.publish(map)
    })
    map.on('unload', () => prompt.destroy())
    prompt.startup()
    prompt.show()
    prompt.own(overlays.registerMovable(prompt.domNode))
  }

  /** Shows at the map's edge whether layers are updating. */
  private addUpdateIndicator(map: CorvaneMap): void {
    const container = document.createElement('div')
    container.className = 'load-container'
    const loader = document.createElement('div')
    loader.className = 'loader'
    loader.textContent = kestoNls.waiting.loading
    container.append(loader)
    map.root.append(container)
    const show = (isUpdating: boolean) => {
      container.style.display = isUpdating ? '' : 'none'
    }
    show(map.updating)
    map.on('update-start', () => show(true))
    map.on('update-end', () => show(false))
    map.on('unload', () => container.remove())
  }

  /** Adds a layer from a configured list. Unknown types are logged and skipped. */
  async createLayer(map: CorvaneMap, dimension: '2D' | '3D', config: LayerConfig): Promise<void> {
    const kind = `${dimension}_${config.type}`
    if (!isSupported(kind)) {
      console.error(`There is no layer of the type ${kind}.`)
      return
    }
    const LayerClass = await loadLayerClass(kind)
    const { label, url, type: _type, icon, infoTemplate, isOperationalLayer, ...options } = config
    if (infoTemplate) options['infoTemplate'] = new InfoTemplate(infoTemplate.title, infoTemplate.content)
    const layer = new LayerClass(url, options) as Layer & { icon?: string }
    Object.assign(layer, { isOperationalLayer, label, icon })
    const { width, height } = infoTemplate ?? {}
    if (width && height) {
      const clickable = layer as unknown as { on(type: 'click', listener: () => void): void }
      clickable.on('click', () => areClicksTaken(map) || map.infoWindow.resize(width, height))
    }
    map.addLayer(layer)
  }

  getMapInfoWindow(): PopupUnion {
    return { mobile: this._mapMobileInfoWindow, bigScreen: this._mapInfoWindow }
  }

  /** Sets up both pop-ups for a new map, and uses the one for the current page size. */
  resetInfoWindow(isNewMap: boolean): void {
    const { map } = this
    if (!map) return
    if (isNewMap) {
      this._mapInfoWindow = map.infoWindow
      this._mapMobileInfoWindow?.destroy()
      const node = document.createElement('div')
      map.root.append(node)
      this._mapMobileInfoWindow = new PopupMobile(null, node)
      this.isMobileInfoWindow = false
      this.#toolWindows = []
      for (const popup of [this._mapInfoWindow, this._mapMobileInfoWindow]) raiseWhileOpen(popup, map)
    }
    const mapPopup = appInfo.isRunInMobile ? this._mapMobileInfoWindow! : this._mapInfoWindow!
    const popup = this.#toolWindows.at(-1) ?? mapPopup
    if (popup === map.infoWindow) return
    map.infoWindow.hide()
    map.setInfoWindow(popup)
    this.isMobileInfoWindow = popup === this._mapMobileInfoWindow
  }

  /** Shows a tool's window instead of the map's pop-ups, even on phones, until the handle is removed. */
  replaceInfoWindow(toolWindow: InfoWindowBase): Handle {
    this.#toolWindows.push(toolWindow)
    this.resetInfoWindow(false)
    const raiseHandle = raiseWhileOpen(toolWindow, this.map!)
    return {
      remove: () => {
        this.#toolWindows = this.#toolWindows.filter((other) => other !== toolWindow)
        toolWindow.hide()
        raiseHandle.remove()
        this.resetInfoWindow(false)
      },
    }
  }

  /**
   * Shows a tool's window in addition to the map's pop-ups, until the handle is removed. Opening a pop-up doesn't close
   * the window, so no input is lost.
   */
  addWindow(toolWindow: InfoWindowBase): Handle {
    const map = this.map!
    map.infoWindow.hide()
    toolWindow.setMap(map)
    const raiseHandle = raiseWhileOpen(toolWindow, map)
    return {
      remove: () => {
        toolWindow.unsetMap(map)
        raiseHandle.remove()
      },
    }
  }

  disableWebMapPopup(): void {
    this.map?.setInfoWindowOnClick(false)
  }

  enableWebMapPopup(): void {
    this.map?.setInfoWindowOnClick(true)
  }

  setMapPosition(position: Position): void {
    this.mapPosition = position
    Object.assign(this.element.style, getPositionStyle(position))
    this.map?.resize()
  }

  getMapPosition(): Position {
    return this.mapPosition
  }

  onChangeMapPosition(position: Position): void {
    this.setMapPosition({ ...this.mapPosition, ...position })
  }

  onSyncExtent({ extent }: { extent: ExtentJSON }): void {
    void this.map?.setExtent(new Extent(extent))
  }

  onWindowResize(): void {
    if (!this.map) return
    this.map.resize()
    this.resetInfoWindow(false)
  }

  onAppConfigChanged(appConfig: LiveAppConfig, reason: string, changed: unknown): void {
    this.appConfig = appConfig
    const { lods } = (reason === 'mapOptionsChange' && (changed as MapOptions | undefined)) || {}
    const hasNewLevels = !!lods && !isEqual(lods, this.#levels ?? [])
    const isOtherMap = reason === 'resetConfig' && appConfig.map.itemId !== this.map?.itemId
    if (reason === 'mapChange' || hasNewLevels || isOtherMap) this.recreateMap()
  }

  private recreateMap(): void {
    const { map } = this
    if (map) {
      topic.publish('beforeMapDestory', map)
      // From now on there is no map, even if the next one can't be created.
      this.map = undefined
      this.layerInfosObj = undefined
      map.destroy()
      // Destroy both pop-ups here: the map uses only one of them, and the phone's has parts outside the map.
      this._mapInfoWindow?.destroy()
      this._mapMobileInfoWindow?.destroy()
      this._mapInfoWindow = this._mapMobileInfoWindow = undefined
    }
    this.showMap()
  }

  onBeforeUnload(): void {
    if (this.appConfig.keepAppState && !this.#isStateUnread)
      this.appStateManager.savePfbAppState(this.map, this.layerInfosObj)
  }
}

/**
 * Whether restoring a state would show another part of the map, or other layers. If the window's shape has changed,
 * only the width or the height can be the same.
 */
function wouldChange(
  { intendedView }: CorvaneMap,
  layerInfos: LayerInfos,
  { extent, layers }: AppState,
): boolean {
  let differs = false
  layerInfos.traversal((info) => {
    differs ||= !!layers?.[info.id] && layers[info.id]!.visible !== info.isVisible()
  })
  if (differs || !extent) return differs
  const { extent: currentExtent } = intendedView
  const [from, to] = [currentExtent.getCenter(), extent.getCenter()]
  const [width, height] = [currentExtent.getWidth(), currentExtent.getHeight()]
  const isMoved = Math.abs(from.x - to.x) > width / 100 || Math.abs(from.y - to.y) > height / 100
  const isSame = (a: number, b: number) => Math.abs(a / b - 1) < 0.01
  return isMoved || !(isSame(width, extent.getWidth()) || isSame(height, extent.getHeight()))
}
