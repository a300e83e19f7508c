import Point from 'corvane/geometry/Point'
import Graphic from 'corvane/graphic'
import fieldText from 'corvane/layers/fieldText'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import whenLoaded from 'corvane/layers/whenLoaded'
import type CorvaneMap from 'corvane/map'
import { fromJson } from 'corvane/symbols/jsonUtils'
import { relatedUrl } from 'corvane/tasks/normalizeRecords'
import units from 'corvane/units'
import { isSameUrl } from 'corvane/urlUtils'
import BaseWidget from 'kesto/BaseWidget'
import Message from 'kesto/controls/Message'
import TabContainer from 'kesto/controls/TabContainer'
import findUnavailableLayers from 'kesto/findUnavailableLayers'
import allowsRouting from 'kesto/places/allowsRouting'
import createFrameSymbol from 'kesto/places/createFrameSymbol'
import FeaturePane from 'kesto/places/FeaturePane'
import { findFeature, findRelated } from 'kesto/places/findRecords'
import { updateFromWebMap } from 'kesto/places/layerDetails'
import PlaceFinder from 'kesto/places/PlaceFinder'
import RoutePane from 'kesto/places/RoutePane'
import Source from 'kesto/places/Source'
import zoomToFeature from 'kesto/places/zoomToFeature'
import make from 'toolkit/make'
import defaults from './config.json'
import type DistrictLookupConfig from './DistrictLookupConfig'
import type { DistrictLayerInfo, SymbolKey } from './DistrictLookupConfig'
import type texts from './nls/strings.json'

interface LookupResult {
  precinct?: Graphic
  pollingPlace?: Graphic
}

/** Finds the district of a location, the point that belongs to the district, and the route there. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-districtlookup'
  static override defaults = defaults

  declare config: DistrictLookupConfig
  declare defaults: typeof defaults
  /** Null if the configuration is invalid. */
  finder: PlaceFinder | null = null
  tabContainer: TabContainer | null = null
  /** Null if routing is turned off in the web map. */
  routePane: RoutePane | null = null

  private precincts!: Source<DistrictLayerInfo>
  private pollingPlaces!: Source<DistrictLayerInfo>
  private markerLayer = new GraphicsLayer()
  private isOpen = false
  /** Null until the results have arrived. */
  result: LookupResult | null = null
  private resultsPanel = this.attached('resultsPanel')
  private panes!: Record<keyof LookupResult, FeaturePane>

  override postCreate(): void {
    super.postCreate()
    // If the user has used another tool on the map, a click in the widget takes the map's clicks back.
    this.listen(this.domNode, 'click', () => this.finder?.activate())
    const error = this._validateConfig()
    if (error) {
      this.attached('widgetErrorNode').textContent = error
      this.showMessage(error)
    } else this._initWidgetComponents()
    this.attached('widgetErrorNode').classList.toggle('corvaneCTHidden', !error)
    this.attached('widgetMainNode').classList.toggle('corvaneCTHidden', !!error)
  }

  override onOpen(): void {
    if (!this.finder || this.isOpen) return
    this.isOpen = true
    this.finder.activate(this.requestedAt)
    this.map.addLayer(this.markerLayer)
    // The widget was closed before the results arrived.
    if (this.finder.place && !this.result) this._initWorkflow(this.finder.place)
  }

  override onClose(): void {
    this.cleanUp()
  }

  private cleanUp(): void {
    if (!this.isOpen) return
    this.isOpen = false
    this.finder?.deactivate()
    this.stopLoading(this.attached('resultsNode'))
    this.map.removeLayer(this.markerLayer)
    this.tabContainer?.selectTab(this.nls.informationTabTitle)
    this.routePane?.close()
  }

  /** Returns an error if a layer is missing in the configuration. */
  _validateConfig(): string {
    const { config, nls } = this
    if (!config.precinctLayerInfo?.url) return nls.invalidPolygonLayerMsg
    return config.pollingPlaceLayerInfo?.url ? '' : nls.invalidRelatedPointLayerMsg
  }

  private _initWidgetComponents(): void {
    const { appConfig, map, config, nls } = this
    const infos: DistrictLayerInfo[] = [config.precinctLayerInfo!, config.pollingPlaceLayerInfo!]
    const [precincts, pollingPlaces] = updateFromWebMap(map, infos).map((info) => new Source(info))
    this.precincts = precincts!
    this.pollingPlaces = pollingPlaces!
    const finder = new PlaceFinder(
      {
        map,
        portalUrl: appConfig.portalUrl,
        searchExtent: config.searchExtent,
        header: nls.searchHeaderText,
        tooltip: nls.mouseOverTooltip,
        addressTitle: nls.addressInfowindowTitle,
      },
      this.attached('search'),
    )
    this.finder = this.own(finder)
    this._createWidgetUI(finder)
    finder.on('place', (place) => this._initWorkflow(place))
    finder.on('clear', () => this._clearResults())
    this.own(map.on('extent-change', () => this.uncoverPoint()))
    this.own(map.infoWindow.on('show', () => this.uncoverPoint()))
    this.own({ remove: () => this.cleanUp() })
  }

  private _createWidgetUI(finder: PlaceFinder): void {
    const { map, config, nls, folderUrl, resultsPanel } = this
    const createPane = () => this.own(new FeaturePane(nls.attachmentHeader, folderUrl))
    this.panes = { pollingPlace: createPane(), precinct: createPane() }
    const information = make('div')
    for (const { domNode } of Object.values(this.panes)) information.append(domNode)
    if (!allowsRouting(map)) {
      resultsPanel.append(information)
      return
    }
    const { routeService, travelModeService, directionLengthUnit } = config
    const routePane = new RoutePane({
      map,
      finder,
      routeService,
      travelModeService,
      failureMessage: nls.failedToGenerateRouteMsg,
      portalUrl: this.appConfig.portalUrl,
      lengthUnit: directionLengthUnit && units[directionLengthUnit.value],
      routeSymbol: this.createSymbol('routeSymbol'),
    })
    this.routePane = this.own(routePane)
    const tabs = [
      { title: nls.informationTabTitle, content: information },
      { title: nls.directionTabTitle, content: routePane.domNode },
    ]
    this.tabContainer = this.own(new TabContainer({ tabs }))
    this.tabContainer.on('tabChanged', (title) => {
      if (title === nls.directionTabTitle) this._routeSelectedLocations()
    })
    this.tabContainer.placeAt(resultsPanel).startup()
  }

  // The district

  _initWorkflow(place: Graphic): void {
    const { precincts, pollingPlaces } = this
    this.markerLayer.clear()
    if (!(place.geometry instanceof Point)) {
      this.result = {}
      zoomToFeature(this.map, place)
      return
    }
    this.addMarker(place.geometry, this.createSymbol('graphicLocationSymbol'))
    if (precincts.info.popupInfo || pollingPlaces.info.popupInfo) {
      const search = (signal: AbortSignal) => this.findDistrict(place, signal)
      void this.load(search, (result) => this.showResult(result), this.attached('resultsNode'))
    } else {
      this.result = {}
      this.showMessage(this.getNoPopupMessage())
    }
  }

  /** The message that explains why neither layer has a pop-up. */
  private getNoPopupMessage(): string {
    const { map, nls, precincts } = this
    if (updateFromWebMap(map, [precincts.info])[0] !== precincts.info) return nls.allPopupsDisabledMsg
    return findUnavailableLayers(map).length
      ? kestoNls.layerChooserFromMap.failed
      : nls.invalidPolygonLayerMsg
  }

  _clearResults(): void {
    this.stopLoading(this.attached('resultsNode'))
    this.markerLayer.clear()
    this.resultsPanel.classList.add('corvaneCTHidden')
    this.result = null
    this.routePane?.clear()
    this.tabContainer?.selectTab(this.nls.informationTabTitle)
  }

  private async findDistrict(place: Graphic, signal: AbortSignal): Promise<LookupResult> {
    const { map, config } = this
    const { layer } = this.precincts
    const precinct = await findFeature(layer, place.geometry!, map, signal)
    signal.throwIfAborted()
    if (!precinct) return {}
    // The location is drawn above its district.
    this.markerLayer.clear()
    this.addMarker(precinct.geometry, this.createSymbol('precinctSymbol'))
    this.addMarker(place.geometry, this.createSymbol('graphicLocationSymbol'))
    zoomToFeature(this.map, precinct)
    const { relationShipId } = config.pollingPlaceLayerInfo!
    // The related layer may have moved, so use the URL that the service specifies.
    const url = relatedUrl(layer.url!, relationShipId)
    const { url: storedUrl = '' } = this.pollingPlaces.info
    // If the layer's URL was stored without parameters, such as a token, use those of the service.
    const isCurrent = isSameUrl(url, storedUrl) && (storedUrl.includes('?') || !url.includes('?'))
    if (url && !isCurrent) this.pollingPlaces = new Source({ ...this.pollingPlaces.info, url })
    const pointLayer = this.pollingPlaces.layer
    const { records } = await findRelated(
      layer,
      precinct,
      { ...this.pollingPlaces.info, relationShipId },
      signal,
    )
    const [related] = records
    if (!related) return { precinct }
    await whenLoaded(pointLayer)
    const { features } = await pointLayer.queryFeatures({
      objectIds: [related.attributes[pointLayer.objectIdField] as number],
      outFields: ['*'],
      returnGeometry: true,
      outSpatialReference: map.spatialReference,
    })
    return { precinct, pollingPlace: features[0] }
  }

  private showResult(result: LookupResult): void {
    const { nls, precincts, pollingPlaces, panes } = this
    const { precinct, pollingPlace } = result
    this.result = result
    if (!precinct || !pollingPlace) {
      this.showMessage(precinct ? nls.noPollingPlaceFoundMsg : nls.noPrecinctFoundMsg)
      return
    }
    this.addMarker(
      pollingPlace.geometry,
      createFrameSymbol(pollingPlaces.layer.renderer?.getSymbol(pollingPlace)),
    )
    if (pollingPlace.geometry instanceof Point) this.finder!.avoidPoint(pollingPlace.geometry)
    panes.precinct.show(precinct, precincts.layer, precincts.info)
    panes.pollingPlace.show(pollingPlace, pollingPlaces.layer, pollingPlaces.info)
    this.resultsPanel.classList.remove('corvaneCTHidden')
    this.finder!.announce(precinct, precincts.layer)
    this.uncoverPoint()
  }

  /** Moves the pop-up with the address if it covers the point that belongs to the district. */
  private uncoverPoint(): void {
    // Wait until the pop-up has positioned itself.
    requestAnimationFrame(() => {
      const { map, result, isOpen } = this
      const { infoWindow } = map
      const point = result?.pollingPlace?.geometry
      if (!isOpen || !(point instanceof Point) || !isCovered(point, map)) return
      const anchor = infoWindow.anchor.startsWith('upper') ? 'lowerright' : 'upperright'
      infoWindow.show(infoWindow.mapCoords!, anchor, true)
      // On phones, the pop-up can't be moved to another side.
      if (isCovered(point, map)) infoWindow.hide()
    })
  }

  private addMarker(geometry: Graphic['geometry'], symbol: Graphic['symbol']): void {
    this.markerLayer.add(new Graphic(geometry, symbol))
  }

  private createSymbol(key: SymbolKey) {
    return fromJson(this.config.symbols?.[key] ?? this.defaults.symbols[key])
  }

  private showMessage(message: string): void {
    new Message({ text: message })
  }

  // Directions

  _routeSelectedLocations(): void {
    const { pollingPlace } = this.result ?? {}
    const place = this.finder?.place
    if (!place || !pollingPlace) return
    const { layer } = this.pollingPlaces
    this.routePane?.show(place, pollingPlace, fieldText(pollingPlace.attributes, layer.displayField, layer))
  }
}

/** Whether the map's pop-up covers a point or its marker. */
function isCovered(point: Point, map: CorvaneMap): boolean {
  const { infoWindow, root } = map
  if (!infoWindow.isShowing || !infoWindow.mapCoords) return false
  const mapBox = root.getBoundingClientRect()
  const { x, y } = map.toScreen(point).offset(mapBox.left, mapBox.top)
  // The pop-up's own element is only the point that it is attached to.
  const { left, top, right, bottom } = infoWindow.domNode.firstElementChild!.getBoundingClientRect()
  const markerRadius = 12
  return (
    x > left - markerRadius && x < right + markerRadius && y > top - markerRadius && y < bottom + markerRadius
  )
}
