import Point from 'corvane/geometry/Point'
import type Polygon from 'corvane/geometry/Polygon'
import Graphic from 'corvane/graphic'
import { substitute } from 'corvane/lang'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import { fromJson } from 'corvane/symbols/jsonUtils'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import BufferParameters from 'corvane/tasks/BufferParameters'
import GeometryService from 'corvane/tasks/GeometryService'
import units from 'corvane/units'
import BaseWidget from 'kesto/BaseWidget'
import Message from 'kesto/controls/Message'
import allowsRouting from 'kesto/places/allowsRouting'
import { updateFromWebMap } from 'kesto/places/layerDetails'
import PlaceFinder from 'kesto/places/PlaceFinder'
import RoutePane from 'kesto/places/RoutePane'
import Source from 'kesto/places/Source'
import zoomToFeature from 'kesto/places/zoomToFeature'
import portalUtils from 'kesto/portalUtils'
import { numberFormat } from 'toolkit/formats'
import withTimeout from 'toolkit/withTimeout'
import defaults from './config.json'
import ItemList, { unitNames } from './ItemList'
import type NearMeConfig from './NearMeConfig'
import type { NearMeUnit, SymbolKey } from './NearMeConfig'
import type texts from './nls/strings.json'

/** Milliseconds to wait for the portal's list of services, and for the slider to rest before a new search starts. */
const timeout = 5000
const sliderDelay = 700
const areaSymbol = new SimpleFillSymbol(
  'solid',
  new SimpleLineSymbol('dash', [214, 51, 108], 1.5),
  [214, 51, 108, 0.06],
)

/** Finds features near a location, and shows routes to them. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-nearme'
  static override defaults = defaults

  declare config: NearMeConfig & Pick<typeof defaults, 'defaultBufferDistance' | 'maxBufferDistance'>
  declare defaults: typeof defaults
  /** Null until the portal has listed its services, or if the configuration is invalid. */
  finder: PlaceFinder | null = null
  itemList: ItemList | null = null

  private markerLayer = new GraphicsLayer()
  private geometryService: GeometryService | null = null
  private isOpen = false
  /** Whether a search is pending. If the widget closes in the meantime, it searches again when it reopens. */
  private isSearchPending = false
  private unit!: NearMeUnit
  /** The default distance can lie between two steps of the slider. */
  private distance!: number
  private slider = this.attached<HTMLInputElement>('horizantalSliderContainer')

  override postCreate(): void {
    super.postCreate()
    const { config, nls, appConfig } = this
    this.createSlider()
    // After the user has used another tool on the map, a click on the widget gives map clicks back to it.
    this.listen(this.domNode, 'click', () => this.finder?.activate())
    if (!appConfig.portalUrl?.trim()) this.showConfigError(nls.geometryServicesNotFound)
    else if (!config.searchLayers?.length) this.showConfigError(nls.invalidSearchLayerMsg)
    else
      void this.load(
        () => this.findGeometryService(),
        (url) => this.createControls(url),
        this.attached('widgetMainNode'),
      )
  }

  override onOpen(): void {
    this.isOpen = true
    this.finder?.activate(this.requestedAt)
    if (this.isSearchPending) this.search()
  }

  /** Results stay on the map, because users may close the widget to see them. */
  override onClose(): void {
    this.isOpen = false
    this.finder?.deactivate()
    this.stopLoading(this.attached('layerListOuterDiv'))
  }

  private showConfigError(error: string): void {
    const errorNode = this.attached('widgetErrorNode')
    errorNode.textContent = error
    errorNode.hidden = false
    this.attached('widgetMainNode').hidden = true
    this.showMessage(error)
  }

  private async findGeometryService(): Promise<string> {
    const response = withTimeout(timeout, portalUtils.getPortalSelfInfo(this.appConfig.portalUrl!.trim()))
    const portalInfo = await response.catch((error) => console.error(error))
    const url = portalInfo?.helperServices?.['geometry']?.url
    if (!url) throw new Error(this.nls.geometryServicesNotFound)
    return url
  }

  private createControls(geometryServiceUrl: string): void {
    const { map, config, appConfig, nls } = this
    this.geometryService = new GeometryService(geometryServiceUrl)
    // Let pointer events through to the features in the area.
    this.markerLayer.disableMouseEvents()
    map.addLayer(this.markerLayer)
    this.own({ remove: () => map.removeLayer(this.markerLayer) })
    const finder = new PlaceFinder(
      {
        map,
        portalUrl: appConfig.portalUrl,
        searchExtent: config.searchExtent,
        header: nls.searchHeaderText,
        tooltip: nls.selectLocationToolTip,
        addressTitle: nls.addressTitle,
      },
      this.attached('search'),
    )
    this.finder = this.own(finder)
    this.itemList = this.own(this.createItemList(finder)).placeAt(this.attached('layerListOuterDiv'))
    finder.on('place', (place) => this.showPlace(place))
    finder.on('clear', () => this.clearResults())
    if (this.isOpen) finder.activate(this.requestedAt)
  }

  private createItemList(finder: PlaceFinder): ItemList {
    const { map, config, nls, folderUrl, unit } = this
    const { routeService, travelModeService, directionLengthUnit, fontColor } = config
    const routePane = allowsRouting(map)
      ? new RoutePane({
          map,
          finder,
          routeService,
          travelModeService,
          failureMessage: nls.failedToGenerateRouteMsg,
          portalUrl: this.appConfig.portalUrl,
          lengthUnit: directionLengthUnit && units[directionLengthUnit.routeUnit],
          routeSymbol: this.createSymbol('routeSymbol'),
        })
      : null
    if (routePane) this.own(routePane)
    // If the web map shows a layer without a pop-up, it has none here, either.
    const sources = updateFromWebMap(map, config.searchLayers!, { popupInfo: undefined })
      .filter((info) => info.popupInfo)
      .map((info) => new Source(info))
    return new ItemList({ map, nls, folderUrl, sources, unit, fontColor, finder, routePane })
  }

  // Distance

  private createSlider(): void {
    const { config, slider } = this
    const { defaultBufferDistance, maxBufferDistance, bufferDistanceUnit } = config
    this.unit = bufferDistanceUnit as NearMeUnit
    slider.max = String(maxBufferDistance)
    // The slider corrects invalid settings. Read the distance before the slider also rounds it to a step.
    slider.step = 'any'
    slider.value = String(defaultBufferDistance)
    this.distance = slider.valueAsNumber
    // Prefer round steps, because no one needs a distance of 803 meters.
    const isStep = (step: number) =>
      step * 50 <= maxBufferDistance && !(defaultBufferDistance % step) && !(maxBufferDistance % step)
    slider.step = String([50, 10].find(isStep) ?? 1)
    this.attached('sliderMinValue').textContent = numberFormat({}).format(0)
    this.attached('sliderMaxValue').textContent = numberFormat({}).format(maxBufferDistance)
    this.showDistance()
    this.listen(slider, 'input', () => {
      this.distance = slider.valueAsNumber
      this.showDistance()
      if (this.finder?.place) this.search(sliderDelay)
    })
  }

  private showDistance(): void {
    const { slider, unit, nls } = this
    // The short form of a unit fits every number and sentence.
    const unitOptions = { style: 'unit', unit: unitNames[unit.value], unitDisplay: 'short' } as const
    const parts = numberFormat(unitOptions).formatToParts(this.distance)
    const name = parts.find(({ type }) => type === 'unit')?.value ?? unit.label
    const distance = numberFormat({}).format(this.distance)
    slider.ariaValueText = `${distance} ${name}`
    this.attached('silderText').textContent = substitute(
      { BufferDistance: distance, BufferUnit: name },
      nls.bufferSliderText,
    )
  }

  // Results

  private showPlace(place: Graphic): void {
    if (!(place.geometry instanceof Point)) zoomToFeature(this.map, place)
    else if (!this.itemList!.hasValidLayers()) this.showMessage(this.nls.allPopupsDisabledMsg)
    else {
      this.showMarkers(place)
      this.search()
    }
  }

  private clearResults(): void {
    this.isSearchPending = false
    this.stopLoading(this.attached('layerListOuterDiv'))
    this.markerLayer.clear()
    this.itemList?.clearResultPanel()
  }

  /** Searches around the place after `delay` milliseconds, unless it is called again before that. */
  private search(delay = 0): void {
    const place = this.finder!.place!
    if (!(place.geometry instanceof Point) || !this.itemList!.hasValidLayers()) return
    this.isSearchPending = true
    const createArea = async (signal: AbortSignal) => {
      await new Promise((resolve) => setTimeout(resolve, delay))
      signal.throwIfAborted()
      return this.distance > 0 ? this.createBuffer(place.geometry as Point) : null
    }
    const showResults = (area: Polygon | null) => {
      this.isSearchPending = false
      if (area) {
        this.showMarkers(place, area)
        zoomToFeature(this.map, new Graphic(area))
        this.itemList!.displayLayerList(place, area)
      } else {
        this.showMarkers(place)
        this.itemList!.clearResultPanel()
        this.showMessage(this.nls.bufferSliderValueString)
      }
    }
    void this.load(createArea, showResults, this.attached('layerListOuterDiv'))
  }

  /** Returns the area within the distance on the ground. A planar buffer would be too small far from the equator. */
  private async createBuffer(place: Point): Promise<Polygon> {
    const { spatialReference } = this.map
    const parameters = Object.assign(new BufferParameters(), {
      geometries: [place],
      distances: [this.distance],
      geodesic: true,
      unit: GeometryService[this.unit.bufferUnit],
      bufferSpatialReference: spatialReference,
      outSpatialReference: spatialReference,
    })
    const areas = await this.geometryService!.buffer(parameters).catch((error) => console.error(error))
    if (!areas?.[0]) throw new Error(this.nls.unableToCreateBuffer)
    return areas[0]
  }

  private showMarkers({ geometry }: Graphic, area?: Polygon): void {
    this.markerLayer.clear()
    if (area) this.markerLayer.add(new Graphic(area, areaSymbol))
    this.markerLayer.add(new Graphic(geometry, this.createSymbol('graphicLocationSymbol')))
  }

  private createSymbol(key: SymbolKey) {
    return fromJson(this.config.symbols?.[key] ?? this.defaults.symbols[key])
  }

  private showMessage(message: string): void {
    new Message({ text: message })
  }
}
