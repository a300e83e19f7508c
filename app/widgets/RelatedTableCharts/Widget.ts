import type { SearchEvents } from 'corvane/controls/Search'
import type Geometry from 'corvane/geometry/Geometry'
import Point from 'corvane/geometry/Point'
import { load as loadReference, project } from 'corvane/geometry/projection'
import Graphic from 'corvane/graphic'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type { MapPointerEvent } from 'corvane/map'
import goTo from 'corvane/map/goTo'
import PopupBase from 'corvane/PopupBase'
import { fromJson as rendererFromJson } from 'corvane/renderers/jsonUtils'
import Locator from 'corvane/tasks/locator'
import worldGeocoder from 'corvane/tasks/worldGeocoder'
import Tooltip from 'corvane/toolbars/draw/Tooltip'
import BaseWidget from 'kesto/BaseWidget'
import Chart from 'kesto/controls/Chart'
import portalUtils from 'kesto/portalUtils'
import styleColor from 'kesto/styleColor'
import { pausePopups, resumePopups } from 'kesto/utils/popups'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import make from 'toolkit/make'
import within from 'toolkit/within'
import Accordion, { type ChartResult, type PanesState } from './Accordion'
import ChartLayers from './ChartLayers'
import chartDataOf from './chartDataOf'
import { findFeature, findRelated } from './findRecords'
import { isSameAddress, layerDetails } from './layerDetails'
import { featureSymbol, locationSymbol } from './marks'
import type texts from './nls/strings.json'
import type RelatedTableChartsConfig from './RelatedTableChartsConfig'
import type { ChartEntry } from './RelatedTableChartsConfig'
import Search, { type Geocoder } from './Search'

/** A place that somebody searched, or clicked on the map. */
type Selection = SearchEvents['select-result'] | { mapPoint: Point }

/** Milliseconds that the portal has to name its geocoders. */
const patience = 5000
/** Metres around a clicked place in which its address is looked for. */
const addressDistance = 100
const degrees = { wkid: 4326 }
/** How much larger than a chart's feature the view of the map is. */
const expand = 1.5

/** Charts what tables hold for the area around a place, and shows that area. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-RelatedTableCharts'

  declare config: RelatedTableChartsConfig & Record<string, unknown>
  accordionPanel: Accordion | null = null
  searchBox: Search | null = null

  private charts: ChartEntry[] = []
  private layers: (FeatureLayer | null)[] = []
  private layersOnMap!: ChartLayers
  private marks = new GraphicsLayer()
  private results: ChartResult[] = []
  private panes: PanesState = { openPanels: [], highlightedChartIndex: 0, selectedThemeColor: '#000000' }
  private location: Graphic | null = null
  /** Ends what is asked beside the charts of a place. */
  private asking = new AbortController()
  /** What the widget takes of the map while it is open. */
  private taken: Handle | null = null
  private showsAddress = false
  /** What knows the address of a place. */
  private geocoder = worldGeocoder.url

  private errorNode = this.attached('errorNode')
  private resultsNode = this.attached('resultsNode')
  private accordionContainer = this.attached('accordionContainer')

  override postCreate(): void {
    super.postCreate()
    void styleColor(this.appConfig).then((color) => {
      this.panes.selectedThemeColor = color
    })
    this._updateConfig()
    this._loadFeatureLayers()
    if (!this.layers.some(Boolean)) this.tell(this.nls.noChatsConfigured)
    this.own({ remove: () => this.letGo() })
    void this.createSearch()
  }

  override onOpen(): void {
    const { map, marks } = this
    if (this.taken) return
    pausePopups(map, this)
    map.addLayer(marks)
    this.taken = handles(
      map.on('click', (event) => this.clicked(event)),
      this.followPointer(),
      this.refreshRegularly(),
      { remove: () => resumePopups(map, this) },
      { remove: () => map.removeLayer(marks) },
    )
    if (!this.location) return
    if (this.accordionPanel) this.showOnMap(this.panes.highlightedChartIndex)
    // It was closed before the charts came.
    else void this._loadFeatures(this.location)
  }

  override onClose(): void {
    this.letGo()
  }

  private letGo(): void {
    // A search that is still under way would end on a map that belongs to others.
    if (!this.location && !this.destroyed) this.searchBox?.clear()
    this.askAnew()
    this.stopLoading(this.resultsNode)
    this.layersOnMap.restore()
    // Only what was found here had a window while clicks opened none.
    if (this.taken) this.map.infoWindow.hide()
    this.taken?.remove()
    this.taken = null
  }

  // What there is to chart

  /** The web map knows best what its layers are called and show. */
  private _updateConfig(): void {
    this.charts = (this.config.charts ?? []).map((entry) => {
      const { polygonLayerInfo: info } = entry.layerDetails
      const polygonLayerInfo = { ...info, ...layerDetails(this.map, info.baseURL, info.layerId) }
      return { ...entry, layerDetails: { ...entry.layerDetails, polygonLayerInfo } }
    })
  }

  private _loadFeatureLayers(): void {
    this.layers = this.charts.map((entry) => this.makeLayer(entry))
    const urls = this.charts.flatMap((entry) => entry.layerDetails.polygonLayerInfo.url ?? [])
    this.layersOnMap = new ChartLayers(this.map, [...new Set(urls)])
  }

  /** Only asked, never drawn. */
  private makeLayer({ layerDetails: { polygonLayerInfo: info } }: ChartEntry): FeatureLayer | null {
    const { url, title, definitionExpression, renderer } = info
    if (!url) return null
    const layer = new FeatureLayer(url, { definitionExpression })
    if (title) layer.title = title
    if (renderer) layer.setRenderer(rendererFromJson(renderer))
    return layer
  }

  private layerOf(index: number): FeatureLayer | null {
    // One that could not be read gets another try.
    if (this.layers[index]?.loadError) this.layers[index] = this.makeLayer(this.charts[index]!)
    return this.layers[index] ?? null
  }

  // Where

  private async createSearch(): Promise<void> {
    const { appConfig, map, config } = this
    const portalUrl = appConfig.portalUrl?.trim()
    if (!portalUrl) return
    const geocoders = await within(patience, portalUtils.getPortalSelfInfo(portalUrl)).then(
      ({ helperServices }) => (helperServices?.['geocode'] ?? []) as unknown as Geocoder[],
      (error) => {
        console.warn('The portal does not say what addresses can be searched with.', error)
        return []
      },
    )
    if (this.destroyed) return
    this.geocoder = geocoders[0]?.url ?? this.geocoder
    const search = new Search({
      ...{ domNode: this.attached('search'), map, geocoders, searchExtent: config.searchExtent },
      searchOptions: { enableHighlight: false },
    })
    this.searchBox = this.own(search)
    search.on('select-result', (selection) => this.taken && this._initWorkflow(selection))
    search.on('clear-search', () => this._clearResults())
    search.on('search-results', () => this._clearResults())
    search.startup()
  }

  private clicked({ mapPoint }: MapPointerEvent): void {
    this.searchBox?.clear()
    this._initWorkflow({ mapPoint })
  }

  private followPointer(): Handle {
    if (!matchMedia('(hover: hover)').matches || !this.layers.some(Boolean)) return handles()
    const tooltip = new Tooltip(this.map, 16)
    tooltip.setText(this.nls.mouseOverTooltip)
    // It would stand on the address of the place.
    return handles(
      this.map.on('click', () => tooltip.hide()),
      { remove: () => tooltip.destroy() },
    )
  }

  _initWorkflow(selection: Selection): void {
    this._clearResults()
    const isClick = 'mapPoint' in selection
    const located = isClick ? new Graphic(selection.mapPoint) : selection.result.feature
    const { geometry } = located ?? {}
    if (!located || !geometry) return
    this.location = located
    if (isClick) void this.showAddress(selection.mapPoint)
    else this._updateOpenPanels(selection.source?.featureLayer?.url)
    this._highlightSelectedLocation()
    this.goTo(geometry)
    void this._loadFeatures(located)
  }

  /** Who searched in the layer of a chart wants to see that chart. */
  private _updateOpenPanels(url: string | null | undefined): void {
    const isOfLayer = (entry: ChartEntry) => isSameAddress(entry.layerDetails.polygonLayerInfo.url, url)
    const current = this.charts[this.panes.highlightedChartIndex]
    const first = this.charts.findIndex(isOfLayer)
    if (first >= 0 && !(current && isOfLayer(current))) this.panes.highlightedChartIndex = first
  }

  _clearResults(): void {
    this.askAnew()
    this.stopLoading(this.resultsNode)
    this.location = null
    this.marks.clear()
    this.hideAddress()
    this.clearCharts()
  }

  private clearCharts(): void {
    this.results = []
    this.accordionPanel?.destroy()
    this.accordionPanel = null
    if (this.layers.some(Boolean)) this.tell('')
  }

  /** What was asked beside the charts counts no more. */
  private askAnew(): void {
    this.asking.abort()
    this.asking = new AbortController()
  }

  // The address of a clicked place

  private async showAddress(point: Point): Promise<void> {
    const { map, nls } = this
    const { signal } = this.asking
    map.infoWindow.hide()
    try {
      await loadReference(point.spatialReference, degrees)
      const place = project(point, degrees)
      const { address } = await new Locator(this.geocoder).locationToAddress(place, addressDistance)
      const found = (address as Record<string, unknown> | null)?.['Match_addr']
      if (signal.aborted || !found) return
      const { infoWindow } = map
      if (infoWindow instanceof PopupBase) infoWindow.clearFeatures()
      const text = () => make('span', '', { textContent: String(found), dir: 'auto' })
      // On a phone the content is a tap away.
      infoWindow.setTitle(
        appInfo.isRunInMobile ? text() : document.createTextNode(nls.addressInfowindowTitle),
      )
      infoWindow.setContent(text())
      infoWindow.show(point, map.getInfoWindowAnchor(map.toScreen(point)))
      this.showsAddress = true
    } catch (error) {
      // The charts are there without it.
      if (!signal.aborted) console.warn('The address of the place is not known.', error)
    }
  }

  private hideAddress(): void {
    if (this.showsAddress) this.map.infoWindow.hide()
    this.showsAddress = false
  }

  // The charts of a place

  _loadFeatures({ geometry }: Graphic): Promise<void> {
    if (!geometry || !this.layers.some(Boolean)) return Promise.resolve()
    this.clearCharts()
    Chart.prepare()
    return this.load(
      async (signal) => {
        const results = await this.readCharts(geometry, signal)
        const isNothingThere = !results.some(({ chartData }) => chartData)
        if (isNothingThere && results.some(({ hasFailed }) => hasFailed))
          throw new Error(this.nls.chartsFailed)
        return results
      },
      (results) => {
        this.results = results
        if (results.some(({ chartData }) => chartData)) this._initAccordionPane(true)
        else this.tell(this.nls.errMsgNoResultsFound)
      },
      this.resultsNode,
    )
  }

  private readCharts(place: Geometry, signal: AbortSignal): Promise<ChartResult[]> {
    return Promise.all(this.charts.map((entry, index) => this.readChart(entry, index, place, signal)))
  }

  /** Never fails: the other charts don't wait for it. */
  private async readChart(
    entry: ChartEntry,
    index: number,
    place: Geometry,
    signal: AbortSignal,
  ): Promise<ChartResult> {
    const layer = this.layerOf(index)
    if (!layer) return { entry }
    try {
      const selectedFeature = await findFeature(layer, place, this.map, signal)
      if (!selectedFeature) return { entry }
      const { relatedLayerInfo } = entry.layerDetails
      const records = await findRelated(layer, selectedFeature, relatedLayerInfo, signal)
      return records.length ? { entry, selectedFeature, chartData: chartDataOf(entry, records) } : { entry }
    } catch (error) {
      if (!signal.aborted) console.error(`The chart "${entry.chartConfig.sectionTitle}" failed.`, error)
      return { entry, hasFailed: true }
    }
  }

  private _initAccordionPane(goesThere: boolean): void {
    const { nls, results, panes, accordionContainer } = this
    this.accordionPanel?.destroy()
    this.accordionPanel = new Accordion(nls, results, panes)
    this.accordionPanel.placeAt(accordionContainer, 'only')
    this.tell('')
    accordionContainer.classList.remove('corvaneCTHidden')
    const follow = () => this.accordionPanel!.on('chartSelected', (index) => this.showOnMap(index, true))
    if (goesThere) follow()
    this.accordionPanel.initAccordionPane()
    if (!goesThere) follow()
    this.accordionPanel.on('try-again', () => this.location && void this._loadFeatures(this.location))
  }

  /** The layer and the feature that a chart is of. */
  private showOnMap(index: number, goesThere = false): void {
    const { marks } = this
    const { entry, selectedFeature } = this.results[index] ?? {}
    if (!entry || !this.taken) return
    this.layersOnMap.showOnly(entry.layerDetails.polygonLayerInfo.url)
    if (!selectedFeature) return
    if (goesThere) this.goTo(selectedFeature)
    marks.clear()
    this._highlightSelectedChartFeature(selectedFeature)
    this._highlightSelectedLocation()
  }

  /** A single place is shown at the scale that the map has. */
  private goTo(target: Geometry | Graphic): void {
    const { map } = this
    goTo(map, target, { scale: Number.POSITIVE_INFINITY, expand }).catch((error) => {
      if (!map.destroyed) console.error(error)
    })
  }

  private _highlightSelectedLocation(): void {
    const { geometry } = this.location ?? {}
    const { graphicLocationSymbol } = this.config.generalSettings?.symbol ?? {}
    if (geometry instanceof Point)
      this.marks.add(new Graphic(geometry, locationSymbol(graphicLocationSymbol)))
  }

  private _highlightSelectedChartFeature({ geometry }: Graphic): void {
    if (geometry)
      this.marks.add(new Graphic(geometry, featureSymbol(geometry, this.panes.selectedThemeColor)))
  }

  /** Reads the charts of the same place again; what doesn't answer stays as it is. */
  private refreshRegularly(): Handle {
    const minutes = Number(this.config.generalSettings?.refreshInterval) || 0
    if (minutes <= 0) return handles()
    const timer = setInterval(() => void this.refresh(), minutes * 60_000)
    return { remove: () => clearInterval(timer) }
  }

  private async refresh(): Promise<void> {
    const { location, asking } = this
    if (!location?.geometry || !this.accordionPanel) return
    const fresh = await this.readCharts(location.geometry, asking.signal)
    if (asking.signal.aborted) return
    this.results = fresh.map((result, index) => (result.hasFailed ? this.results[index]! : result))
    this._initAccordionPane(false)
  }

  /** Either a note is shown or the charts. */
  private tell(text: string): void {
    this.errorNode.textContent = text
    this.errorNode.classList.toggle('corvaneCTHidden', !text)
    this.accordionContainer.classList.add('corvaneCTHidden')
  }
}
