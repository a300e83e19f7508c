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
import { asOnMap } from 'kesto/places/layerDetails'
import PlaceFinder from 'kesto/places/PlaceFinder'
import Source from 'kesto/places/Source'
import showAround from 'kesto/places/showAround'
import WayPane from 'kesto/places/WayPane'
import portalUtils from 'kesto/portalUtils'
import { numberFormat } from 'toolkit/formats'
import withTimeout from 'toolkit/withTimeout'
import defaults from './config.json'
import ItemList, { unitNames } from './ItemList'
import type NearMeConfig from './NearMeConfig'
import type { NearMeUnit, SymbolKey } from './NearMeConfig'
import type texts from './nls/strings.json'

/** Milliseconds to wait for the portal's list of services, and for the slider to rest before a new search starts. */
const patience = 5000
const rest = 700
/** The symbol for the search area. */
const ground = new SimpleFillSymbol(
  'solid',
  new SimpleLineSymbol('dash', [214, 51, 108], 1.5),
  [214, 51, 108, 0.06],
)

/** Finds what is near a place, and routes to it. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-nearme'
  static override defaults = defaults

  declare config: NearMeConfig & Pick<typeof defaults, 'defaultBufferDistance' | 'maxBufferDistance'>
  declare defaults: typeof defaults
  /** Null until the portal has listed its services, or if the configuration is invalid. */
  finder: PlaceFinder | null = null
  itemList: ItemList | null = null

  private marks = new GraphicsLayer()
  private geometryService: GeometryService | null = null
  private isOpen = false
  /** Whether a search is pending. If the widget closes in the meantime, it searches again when it reopens. */
  private isWaiting = false
  private unit!: NearMeUnit
  private slider = this.attached<HTMLInputElement>('horizantalSliderContainer')

  override postCreate(): void {
    super.postCreate()
    const { config, nls, appConfig } = this
    this.createSlider()
    // After another tool was used on the map, any click in the widget takes the map's clicks back.
    this.listen(this.domNode, 'click', () => this.finder?.take())
    if (!appConfig.portalUrl?.trim()) this.refuse(nls.geometryServicesNotFound)
    else if (!config.searchLayers?.length) this.refuse(nls.invalidSearchLayerMsg)
    else
      void this.load(
        () => this.findGeometryService(),
        (url) => this.begin(url),
        this.attached('widgetMainNode'),
      )
  }

  override onOpen(): void {
    this.isOpen = true
    this.finder?.take(this.wantedAt)
    if (this.isWaiting) this.search()
  }

  /** Results stay on the map, because users may close the widget to see them. */
  override onClose(): void {
    this.isOpen = false
    this.finder?.release()
    this.stopLoading(this.attached('layerListOuterDiv'))
  }

  private refuse(error: string): void {
    const note = this.attached('widgetErrorNode')
    note.textContent = error
    note.hidden = false
    this.attached('widgetMainNode').hidden = true
    this.tell(error)
  }

  private async findGeometryService(): Promise<string> {
    const answer = withTimeout(patience, portalUtils.getPortalSelfInfo(this.appConfig.portalUrl!.trim()))
    const self = await answer.catch((error) => console.error(error))
    const url = self?.helperServices?.['geometry']?.url
    if (!url) throw new Error(this.nls.geometryServicesNotFound)
    return url
  }

  private begin(geometryServiceUrl: string): void {
    const { map, config, appConfig, nls } = this
    this.geometryService = new GeometryService(geometryServiceUrl)
    map.addLayer(this.marks)
    this.own({ remove: () => map.removeLayer(this.marks) })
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
    if (this.isOpen) finder.take(this.wantedAt)
  }

  private createItemList(finder: PlaceFinder): ItemList {
    const { map, config, nls, folderUrl, unit } = this
    const { routeService, travelModeService, directionLengthUnit, fontColor } = config
    const way = allowsRouting(map)
      ? new WayPane({
          map,
          finder,
          routeService,
          travelModeService,
          failure: nls.failedToGenerateRouteMsg,
          portalUrl: this.appConfig.portalUrl,
          lengthUnit: directionLengthUnit && units[directionLengthUnit.routeUnit],
          routeSymbol: this.symbol('routeSymbol'),
        })
      : null
    if (way) this.own(way)
    // If the web map shows a layer without a pop-up, it has none here, either.
    const sources = asOnMap(map, config.searchLayers!, { popupInfo: undefined })
      .filter((info) => info.popupInfo)
      .map((info) => new Source(info))
    return new ItemList({ map, nls, folderUrl, sources, unit, fontColor, finder, way })
  }

  // Distance

  private createSlider(): void {
    const { config, slider } = this
    const { defaultBufferDistance, maxBufferDistance, bufferDistanceUnit } = config
    this.unit = bufferDistanceUnit as NearMeUnit
    slider.max = String(maxBufferDistance)
    // Prefer round steps, because no one needs a distance of 803 meters.
    const isStep = (step: number) => step * 50 <= maxBufferDistance && !(defaultBufferDistance % step)
    slider.step = String([50, 10].find(isStep) ?? 1)
    slider.value = String(Math.round(defaultBufferDistance))
    this.attached('sliderMinValue').textContent = numberFormat({}).format(0)
    this.attached('sliderMaxValue').textContent = numberFormat({}).format(maxBufferDistance)
    this.showDistance()
    this.listen(slider, 'input', () => {
      this.showDistance()
      if (this.finder?.place) this.search(rest)
    })
  }

  private showDistance(): void {
    const { slider, unit, nls } = this
    // The short form of a unit fits every number and sentence.
    const how = { style: 'unit', unit: unitNames[unit.value], unitDisplay: 'short' } as const
    const parts = numberFormat(how).formatToParts(slider.valueAsNumber)
    const name = parts.find(({ type }) => type === 'unit')?.value ?? unit.label
    const distance = numberFormat({}).format(slider.valueAsNumber)
    slider.ariaValueText = `${distance} ${name}`
    this.attached('silderText').textContent = substitute(
      { BufferDistance: distance, BufferUnit: name },
      nls.bufferSliderText,
    )
  }

  // Results

  private showPlace(place: Graphic): void {
    if (!(place.geometry instanceof Point)) showAround(this.map, place)
    else if (!this.itemList!.hasValidLayers()) this.tell(this.nls.allPopupsDisabledMsg)
    else {
      this.mark(place)
      this.search()
    }
  }

  private clearResults(): void {
    this.isWaiting = false
    this.stopLoading(this.attached('layerListOuterDiv'))
    this.marks.clear()
    this.itemList?.clearResultPanel()
  }

  /** Searches around the place after `delay` milliseconds, unless it is called again before that. */
  private search(delay = 0): void {
    const place = this.finder!.place!
    if (!(place.geometry instanceof Point) || !this.itemList!.hasValidLayers()) return
    this.isWaiting = true
    const ask = async (signal: AbortSignal) => {
      await new Promise((resolve) => setTimeout(resolve, delay))
      signal.throwIfAborted()
      return this.slider.valueAsNumber > 0 ? this.areaAround(place.geometry as Point) : null
    }
    const show = (area: Polygon | null) => {
      this.isWaiting = false
      if (area) {
        this.mark(place, area)
        showAround(this.map, new Graphic(area))
        this.itemList!.displayLayerList(place, area)
      } else {
        this.mark(place)
        this.itemList!.clearResultPanel()
        this.tell(this.nls.bufferSliderValueString)
      }
    }
    void this.load(ask, show, this.attached('layerListOuterDiv'))
  }

  /** Returns the area within the distance on the ground. A planar buffer would be too small far from the equator. */
  private async areaAround(place: Point): Promise<Polygon> {
    const { spatialReference } = this.map
    const parameters = Object.assign(new BufferParameters(), {
      geometries: [place],
      distances: [this.slider.valueAsNumber],
      geodesic: true,
      unit: GeometryService[this.unit.bufferUnit],
      bufferSpatialReference: spatialReference,
      outSpatialReference: spatialReference,
    })
    const areas = await this.geometryService!.buffer(parameters).catch((error) => console.error(error))
    if (!areas?.[0]) throw new Error(this.nls.unableToCreateBuffer)
    return areas[0]
  }

  private mark({ geometry }: Graphic, area?: Polygon): void {
    this.marks.clear()
    if (area) this.marks.add(new Graphic(area, ground))
    this.marks.add(new Graphic(geometry, this.symbol('graphicLocationSymbol')))
  }

  private symbol(key: SymbolKey) {
    return fromJson(this.config.symbols?.[key] ?? this.defaults.symbols[key])
  }

  private tell(message: string): void {
    new Message({ text: message })
  }
}
