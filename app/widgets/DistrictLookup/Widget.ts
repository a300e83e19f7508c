import Point from 'corvane/geometry/Point'
import Graphic from 'corvane/graphic'
import fieldText from 'corvane/layers/fieldText'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import whenLoaded from 'corvane/layers/whenLoaded'
import type CorvaneMap from 'corvane/map'
import { fromJson } from 'corvane/symbols/jsonUtils'
import { relatedUrl } from 'corvane/tasks/ownWords'
import units from 'corvane/units'
import { isSameAddress } from 'corvane/urlUtils'
import BaseWidget from 'kesto/BaseWidget'
import Message from 'kesto/controls/Message'
import TabContainer from 'kesto/controls/TabContainer'
import allowsRouting from 'kesto/places/allowsRouting'
import FeaturePane from 'kesto/places/FeaturePane'
import { findFeature, findRelated } from 'kesto/places/findRecords'
import frameAround from 'kesto/places/frameAround'
import { asOnMap } from 'kesto/places/layerDetails'
import PlaceFinder from 'kesto/places/PlaceFinder'
import Source from 'kesto/places/Source'
import showAround from 'kesto/places/showAround'
import WayPane from 'kesto/places/WayPane'
import unavailableLayers from 'kesto/unavailableLayers'
import make from 'toolkit/make'
import defaults from './config.json'
import type DistrictLookupConfig from './DistrictLookupConfig'
import type { DistrictLayerInfo, SymbolKey } from './DistrictLookupConfig'
import type texts from './nls/strings.json'

interface Found {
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
  way: WayPane | null = null

  private precincts!: Source<DistrictLayerInfo>
  private pollingPlaces!: Source<DistrictLayerInfo>
  private marks = new GraphicsLayer()
  private isOpen = false
  /** Null until the results have arrived. */
  found: Found | null = null
  private resultsPanel = this.attached('resultsPanel')
  private panes!: Record<keyof Found, FeaturePane>

  override postCreate(): void {
    super.postCreate()
    // If the user has used another tool on the map, a click in the widget takes the map's clicks back.
    this.listen(this.domNode, 'click', () => this.finder?.take())
    const error = this._validateConfig()
    if (error) {
      this.attached('widgetErrorNode').textContent = error
      this.tell(error)
    } else this._initWidgetComponents()
    this.attached('widgetErrorNode').classList.toggle('corvaneCTHidden', !error)
    this.attached('widgetMainNode').classList.toggle('corvaneCTHidden', !!error)
  }

  override onOpen(): void {
    if (!this.finder || this.isOpen) return
    this.isOpen = true
    this.finder.take(this.wantedAt)
    this.map.addLayer(this.marks)
    // The widget was closed before the results arrived.
    if (this.finder.place && !this.found) this._initWorkflow(this.finder.place)
  }

  override onClose(): void {
    this.letGo()
  }

  private letGo(): void {
    if (!this.isOpen) return
    this.isOpen = false
    this.finder?.release()
    this.stopLoading(this.attached('resultsNode'))
    this.map.removeLayer(this.marks)
    this.tabContainer?.selectTab(this.nls.informationTabTitle)
    this.way?.close()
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
    const [precincts, pollingPlaces] = asOnMap(map, infos).map((info) => new Source(info))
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
    this.own(map.on('extent-change', () => this.uncover()))
    this.own(map.infoWindow.on('show', () => this.uncover()))
    this.own({ remove: () => this.letGo() })
  }

  private _createWidgetUI(finder: PlaceFinder): void {
    const { map, config, nls, folderUrl, resultsPanel } = this
    const pane = () => this.own(new FeaturePane(nls.attachmentHeader, folderUrl))
    this.panes = { pollingPlace: pane(), precinct: pane() }
    const information = make('div')
    for (const { domNode } of Object.values(this.panes)) information.append(domNode)
    if (!allowsRouting(map)) {
      resultsPanel.append(information)
      return
    }
    const { routeService, travelModeService, directionLengthUnit } = config
    const way = new WayPane({
      map,
      finder,
      routeService,
      travelModeService,
      failure: nls.failedToGenerateRouteMsg,
      portalUrl: this.appConfig.portalUrl,
      lengthUnit: directionLengthUnit && units[directionLengthUnit.value],
      routeSymbol: this.symbol('routeSymbol'),
    })
    this.way = this.own(way)
    const tabs = [
      { title: nls.informationTabTitle, content: information },
      { title: nls.directionTabTitle, content: way.domNode },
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
    this.marks.clear()
    if (!(place.geometry instanceof Point)) {
      this.found = {}
      showAround(this.map, place)
      return
    }
    this.mark(place.geometry, this.symbol('graphicLocationSymbol'))
    if (precincts.info.popupInfo || pollingPlaces.info.popupInfo) {
      const ask = (signal: AbortSignal) => this.find(place, signal)
      void this.load(ask, (found) => this.show(found), this.attached('resultsNode'))
    } else {
      this.found = {}
      this.tell(this.whyNothing())
    }
  }

  /** The message that explains why neither layer has a pop-up. */
  private whyNothing(): string {
    const { map, nls, precincts } = this
    if (asOnMap(map, [precincts.info])[0] !== precincts.info) return nls.allPopupsDisabledMsg
    return unavailableLayers(map).length ? kestoNls.layerChooserFromMap.failed : nls.invalidPolygonLayerMsg
  }

  _clearResults(): void {
    this.stopLoading(this.attached('resultsNode'))
    this.marks.clear()
    this.resultsPanel.classList.add('corvaneCTHidden')
    this.found = null
    this.way?.clear()
    this.tabContainer?.selectTab(this.nls.informationTabTitle)
  }

  private async find(place: Graphic, signal: AbortSignal): Promise<Found> {
    const { map, config } = this
    const { layer } = this.precincts
    const precinct = await findFeature(layer, place.geometry!, map, signal)
    signal.throwIfAborted()
    if (!precinct) return {}
    // The location is drawn above its district.
    this.marks.clear()
    this.mark(precinct.geometry, this.symbol('precinctSymbol'))
    this.mark(place.geometry, this.symbol('graphicLocationSymbol'))
    showAround(this.map, precinct)
    const { relationShipId } = config.pollingPlaceLayerInfo!
    // The related layer may have moved, so use the URL that the service specifies.
    const url = relatedUrl(layer.url!, relationShipId)
    const { url: stored = '' } = this.pollingPlaces.info
    // If the layer's URL was stored without parameters, such as a token, use those of the service.
    const isKnown = isSameAddress(url, stored) && (stored.includes('?') || !url.includes('?'))
    if (url && !isKnown) this.pollingPlaces = new Source({ ...this.pollingPlaces.info, url })
    const points = this.pollingPlaces.layer
    const { records } = await findRelated(
      layer,
      precinct,
      { ...this.pollingPlaces.info, relationShipId },
      signal,
    )
    const [related] = records
    if (!related) return { precinct }
    await whenLoaded(points)
    const { features } = await points.queryFeatures({
      objectIds: [related.attributes[points.objectIdField] as number],
      outFields: ['*'],
      returnGeometry: true,
      outSpatialReference: map.spatialReference,
    })
    return { precinct, pollingPlace: features[0] }
  }

  private show(found: Found): void {
    const { nls, precincts, pollingPlaces, panes } = this
    const { precinct, pollingPlace } = found
    this.found = found
    if (!precinct || !pollingPlace) {
      this.tell(precinct ? nls.noPollingPlaceFoundMsg : nls.noPrecinctFoundMsg)
      return
    }
    this.mark(pollingPlace.geometry, frameAround(pollingPlaces.layer.renderer?.getSymbol(pollingPlace)))
    if (pollingPlace.geometry instanceof Point) this.finder!.keepClear(pollingPlace.geometry)
    panes.precinct.show(precinct, precincts.layer, precincts.info)
    panes.pollingPlace.show(pollingPlace, pollingPlaces.layer, pollingPlaces.info)
    this.resultsPanel.classList.remove('corvaneCTHidden')
    this.finder!.tell(precinct, precincts.layer)
    this.uncover()
  }

  /** Moves the pop-up with the address if it covers the point that belongs to the district. */
  private uncover(): void {
    // Wait until the pop-up has positioned itself.
    requestAnimationFrame(() => {
      const { map, found, isOpen } = this
      const { infoWindow } = map
      const place = found?.pollingPlace?.geometry
      if (!isOpen || !(place instanceof Point) || !isCovered(place, map)) return
      const side = infoWindow.anchor.startsWith('upper') ? 'lowerright' : 'upperright'
      infoWindow.show(infoWindow.mapCoords!, side, true)
      // On phones, the pop-up can't be moved to another side.
      if (isCovered(place, map)) infoWindow.hide()
    })
  }

  private mark(geometry: Graphic['geometry'], symbol: Graphic['symbol']): void {
    this.marks.add(new Graphic(geometry, symbol))
  }

  private symbol(key: SymbolKey) {
    return fromJson(this.config.symbols?.[key] ?? this.defaults.symbols[key])
  }

  private tell(message: string): void {
    new Message({ text: message })
  }

  // Directions

  _routeSelectedLocations(): void {
    const { pollingPlace } = this.found ?? {}
    const place = this.finder?.place
    if (!place || !pollingPlace) return
    const { layer } = this.pollingPlaces
    this.way?.show(place, pollingPlace, fieldText(pollingPlace.attributes, layer.displayField, layer))
  }
}

/** Whether the map's pop-up covers a point or its marker. */
function isCovered(place: Point, map: CorvaneMap): boolean {
  const { infoWindow, root } = map
  if (!infoWindow.isShowing || !infoWindow.mapCoords) return false
  const page = root.getBoundingClientRect()
  const { x, y } = map.toScreen(place).offset(page.left, page.top)
  // The pop-up's own element is only the point that it is attached to.
  const { left, top, right, bottom } = infoWindow.domNode.firstElementChild!.getBoundingClientRect()
  const mark = 12
  return x > left - mark && x < right + mark && y > top - mark && y < bottom + mark
}
