import type Directions from 'corvane/controls/Directions'
import Point from 'corvane/geometry/Point'
import Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import whenLoaded from 'corvane/layers/whenLoaded'
import goTo from 'corvane/map/goTo'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import units from 'corvane/units'
import BaseWidget from 'kesto/BaseWidget'
import Message from 'kesto/controls/Message'
import TabContainer from 'kesto/controls/TabContainer'
import askedLayer from 'kesto/places/askedLayer'
import { findFeature, findRelated } from 'kesto/places/findRecords'
import { layerDetails } from 'kesto/places/layerDetails'
import PlaceFinder from 'kesto/places/PlaceFinder'
import make from 'toolkit/make'
import allowsRouting from './allowsRouting'
import usual from './config.json'
import type DistrictLookupConfig from './DistrictLookupConfig'
import type { DistrictLayerInfo, SymbolKey } from './DistrictLookupConfig'
import FeaturePane from './FeaturePane'
import frameAround from './frameAround'
import type texts from './nls/strings.json'

interface Found {
  precinct?: Graphic
  pollingPlace?: Graphic
}

/** A layer that is asked, as the web map describes it. */
class Source {
  #layer: FeatureLayer | null = null

  constructor(readonly info: DistrictLayerInfo) {}

  get layer(): FeatureLayer {
    // One that could not be read gets another try.
    if (!this.#layer || this.#layer.loadError) this.#layer = askedLayer(this.info.url!, this.info)
    return this.#layer
  }
}

/** How much larger than a district the view of the map is. */
const expand = 1.5

/** Finds the district of a place, what belongs to it, and the way there. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-districtlookup'

  declare config: DistrictLookupConfig
  /** None where the configuration is of no use. */
  finder: PlaceFinder | null = null
  tabContainer: TabContainer | null = null
  _directionsWidget: Directions | null = null
  _routeCalculated = false

  private precincts!: Source
  private pollingPlaces!: Source
  private marks = new GraphicsLayer()
  private isOpen = false
  /** Null until the answer is there. */
  private found: Found | null = null
  private directionPanel = make('div', 'corvaneCTDirectionPanel')
  private resultsPanel = this.attached('resultsPanel')
  private panes!: Record<keyof Found, FeaturePane>

  override postCreate(): void {
    super.postCreate()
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
    this.finder.take()
    this.map.addLayer(this.marks)
    // It was closed before the answer came.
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
    this.stopLoading(this.directionPanel)
    this._directionsWidget?.destroy()
    this._directionsWidget = null
    this._routeCalculated = false
  }

  /** What is missing in the configuration. */
  _validateConfig(): string {
    const { config, nls } = this
    if (!config.precinctLayerInfo?.url) return nls.invalidPolygonLayerMsg
    return config.pollingPlaceLayerInfo?.url ? '' : nls.invalidRelatedPointLayerMsg
  }

  private _initWidgetComponents(): void {
    const { appConfig, map, config, nls } = this
    const source = (info: DistrictLayerInfo) =>
      new Source({ ...info, ...layerDetails(map, info.baseURL, info.layerId) })
    this.precincts = source(config.precinctLayerInfo!)
    this.pollingPlaces = source(config.pollingPlaceLayerInfo!)
    this._createWidgetUI()
    const finder = new PlaceFinder(
      {
        ...{ map, portalUrl: appConfig.portalUrl, searchExtent: config.searchExtent },
        ...{ header: nls.searchHeaderText, tooltip: nls.mouseOverTooltip },
        addressTitle: nls.addressInfowindowTitle,
      },
      this.attached('search'),
    )
    this.finder = this.own(finder)
    finder.on('place', (place) => this._initWorkflow(place))
    finder.on('clear', () => this._clearResults())
    this.own({ remove: () => this.letGo() })
  }

  private _createWidgetUI(): void {
    const { nls, folderUrl, resultsPanel } = this
    const pane = () => this.own(new FeaturePane(nls.attachmentHeader, folderUrl))
    this.panes = { pollingPlace: pane(), precinct: pane() }
    const information = make('div')
    for (const { domNode } of Object.values(this.panes)) information.append(domNode)
    if (!allowsRouting(this.map)) {
      resultsPanel.append(information)
      return
    }
    const tabs = [
      { title: nls.informationTabTitle, content: information },
      { title: nls.directionTabTitle, content: this.directionPanel },
    ]
    this.tabContainer = this.own(new TabContainer({ tabs }))
    this.tabContainer.on('tabChanged', (title) => {
      if (title === nls.directionTabTitle) this._routeSelectedLocations()
    })
    this.tabContainer.placeAt(resultsPanel).startup()
  }

  // The district

  _initWorkflow(place: Graphic): void {
    const { precincts, pollingPlaces, nls } = this
    this.marks.clear()
    if (!(place.geometry instanceof Point)) {
      this.found = {}
      this.goTo(place)
      return
    }
    this.mark(place.geometry, this.symbol('graphicLocationSymbol'))
    if (precincts.info.popupInfo || pollingPlaces.info.popupInfo) {
      const ask = (signal: AbortSignal) => this.find(place, signal)
      void this.load(ask, (found) => this.show(found), this.attached('resultsNode'))
    } else {
      this.found = {}
      this.tell(nls.allPopupsDisabledMsg)
    }
  }

  _clearResults(): void {
    this.stopLoading(this.attached('resultsNode'))
    this.marks.clear()
    this.resultsPanel.classList.add('corvaneCTHidden')
    this.found = null
    this.stopLoading(this.directionPanel)
    this._routeCalculated = false
    // The control stays as it was set, for the next way.
    this._directionsWidget?.updateStops(['', '']).catch(() => undefined)
    this.tabContainer?.selectTab(this.nls.informationTabTitle)
  }

  private async find(place: Graphic, signal: AbortSignal): Promise<Found> {
    const { map, config } = this
    const { layer } = this.precincts
    const points = this.pollingPlaces.layer
    const precinct = await findFeature(layer, place.geometry!, map, signal)
    signal.throwIfAborted()
    if (!precinct) return {}
    // The place stays above its district.
    this.marks.clear()
    this.mark(precinct.geometry, this.symbol('precinctSymbol'))
    this.mark(place.geometry, this.symbol('graphicLocationSymbol'))
    this.goTo(precinct)
    const { relationShipId } = config.pollingPlaceLayerInfo!
    const [related] = await findRelated(
      layer,
      precinct,
      { ...this.pollingPlaces.info, relationShipId },
      signal,
    )
    if (!related) return { precinct }
    await whenLoaded(points)
    const { features } = await points.queryFeatures({
      objectIds: [related.attributes[points.objectIdField] as number],
      ...{ outFields: ['*'], returnGeometry: true, outSpatialReference: map.spatialReference },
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
    panes.precinct.show(precinct, precincts.layer, precincts.info)
    panes.pollingPlace.show(pollingPlace, pollingPlaces.layer, pollingPlaces.info)
    this.resultsPanel.classList.remove('corvaneCTHidden')
  }

  private mark(geometry: Graphic['geometry'], symbol: Graphic['symbol']): void {
    this.marks.add(new Graphic(geometry, symbol))
  }

  private symbol(key: SymbolKey) {
    return fromJson(this.config.symbols?.[key] ?? usual.symbols[key])
  }

  private goTo(target: Graphic): void {
    const { map } = this
    goTo(map, target, { expand }).catch((error) => {
      if (!map.destroyed) console.error(error)
    })
  }

  private tell(message: string): void {
    new Message({ message })
  }

  // The way there

  _routeSelectedLocations(): void {
    const { pollingPlace } = this.found ?? {}
    const place = this.finder?.place
    if (!place || !pollingPlace || this._routeCalculated) return
    this._routeCalculated = true
    // It would lie on the way.
    this.finder?.hideAddress()
    const { displayField } = this.pollingPlaces.layer
    const stops = [
      named(place, place.attributes['Match_addr']),
      named(pollingPlace, pollingPlace.attributes[displayField]),
    ]
    void this.load(
      () => import('corvane/controls/Directions'),
      ({ default: Control }) =>
        void this.route((this._directionsWidget ??= this.makeDirections(Control)), stops),
      this.directionPanel,
    )
  }

  private makeDirections(Control: typeof Directions): Directions {
    const { map, config, finder } = this
    const { routeService, travelModeService, directionLengthUnit } = config
    const node = make('div')
    this.directionPanel.append(node)
    // The control adds the task's name by itself.
    const travelModes = travelModeService?.replace(/\/GetTravelModes\/?$/i, '')
    const sources = finder?.searchBox?.search.sources.filter(({ locator }) => locator) ?? []
    const directions = new Control(
      {
        ...{ map, dragging: false, showTrafficOption: false, showActivateButton: false },
        directionsLengthUnits: directionLengthUnit && units[directionLengthUnit.value],
        routeSymbol: this.symbol('routeSymbol') as SimpleLineSymbol,
        routeTaskUrl: routeService || undefined,
        travelModesServiceUrl: travelModes || undefined,
        doNotFetchTravelModesFromOwningSystem: !travelModes,
        ...(sources.length && { searchOptions: { sources: sources.map((source) => ({ ...source })) } }),
      },
      node,
    )
    directions.startup()
    return directions
  }

  private async route(directions: Directions, stops: Graphic[]): Promise<void> {
    const { found } = this
    try {
      await directions.updateStops(stops)
    } catch (error) {
      if (found !== this.found || directions.destroyed) return
      console.error(error)
      this._routeCalculated = false
      this.tell(this.nls.failedToGenerateRouteMsg)
      return
    }
    // The control tells what fails from here on.
    if (found === this.found) await directions._solveAndZoom().catch(() => undefined)
  }
}

/** As a stop it bears this name; without one that of its address. */
function named({ geometry }: Graphic, Name: unknown): Graphic {
  return new Graphic(geometry, null, Name ? { Name } : {})
}
