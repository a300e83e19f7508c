import type { SearchSource } from 'corvane/controls/Search'
import type Geometry from 'corvane/geometry/Geometry'
import Point from 'corvane/geometry/Point'
import Graphic from 'corvane/graphic'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import goTo from 'corvane/map/goTo'
import { isSameUrl } from 'corvane/urlUtils'
import BaseWidget from 'kesto/BaseWidget'
import Chart from 'kesto/controls/Chart'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import loadStyleColor from 'kesto/loadStyleColor'
import { findFeature, findRelated } from 'kesto/places/findRecords'
import PlaceFinder from 'kesto/places/PlaceFinder'
import Source from 'kesto/places/Source'
import LayerVisibilityOverrides from 'kesto/utils/LayerVisibilityOverrides'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import repeat from 'toolkit/repeat'
import Accordion, { type ChartResult, type PanesState } from './Accordion'
import createChartData from './createChartData'
import completeChart from './defaults'
import type texts from './nls/strings.json'
import type RelatedTableChartsConfig from './RelatedTableChartsConfig'
import type { ChartEntry, PolygonLayerInfo } from './RelatedTableChartsConfig'
import { featureSymbol, locationSymbol } from './symbols'
import updateChartLayers from './updateChartLayers'

/** How much larger than a chart's feature the map's view should be. */
const expand = 1.5

/** Shows charts of the records that are related to the feature at a location, and marks that feature on the map. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-RelatedTableCharts'

  declare config: RelatedTableChartsConfig & Record<string, unknown>
  accordionPanel: Accordion | null = null
  finder!: PlaceFinder

  private charts: ChartEntry[] = []
  private sources: (Source<PolygonLayerInfo> | null)[] = []
  private visibilityOverrides = new LayerVisibilityOverrides()
  private markers = new GraphicsLayer()
  private results: ChartResult[] = []
  private panesState: PanesState = { openPanels: [], highlightedChartIndex: 0, selectedThemeColor: '#000000' }
  private refreshController = new AbortController()
  /** Stops refreshing, and removes the markers from the map. Null while the widget is closed. */
  private mapHandles: Handle | null = null

  private errorNode = this.attached('errorNode')
  private resultsNode = this.attached('resultsNode')
  private accordionContainer = this.attached('accordionContainer')

  override postCreate(): void {
    super.postCreate()
    // After the user has used another tool on the map, a click on the widget gives map clicks back to it.
    this.listen(this.domNode, 'click', () => this.finder?.activate())
    void loadStyleColor(this.appConfig).then((color) => {
      this.panesState.selectedThemeColor = color
    })
    this._updateConfig()
    this._loadFeatureLayers()
    if (!this.sources.some(Boolean)) this.showMessage(this.nls.noChatsConfigured)
    const { appConfig, map, config, nls } = this
    const finder = new PlaceFinder(
      {
        map,
        portalUrl: appConfig.portalUrl,
        searchExtent: config.searchExtent,
        tooltip: this.sources.some(Boolean) ? nls.mouseOverTooltip : '',
        header: nls.searchHeaderText,
        addressTitle: nls.addressInfowindowTitle,
      },
      this.attached('search'),
    )
    this.finder = this.own(finder)
    finder.on('place', (location, source) => this._initWorkflow(location, source))
    finder.on('clear', () => this._clearResults())
    this.own({ remove: () => this.releaseMap() })
  }

  override onOpen(): void {
    const { map, markers } = this
    if (this.mapHandles) return
    this.finder.activate(this.requestedAt)
    map.addLayer(markers)
    this.mapHandles = handles(this.refreshRegularly(), { remove: () => map.removeLayer(markers) })
    if (!this.finder.place) return
    if (this.accordionPanel) this.showOnMap(this.panesState.highlightedChartIndex)
    // The widget was closed before the charts had loaded.
    else void this._loadFeatures(this.finder.place)
  }

  override onClose(): void {
    this.releaseMap()
  }

  private releaseMap(): void {
    this.finder.deactivate()
    this.cancelRefresh()
    this.stopLoading(this.resultsNode)
    this.visibilityOverrides.restore()
    this.mapHandles?.remove()
    this.mapHandles = null
  }

  // Configured charts

  /** Stored titles and filters of layers may be out of date, so use those of the web map. */
  private _updateConfig(): void {
    this.charts = updateChartLayers(this.map, this.config.charts ?? []).map(
      ({ layerDetails, chartConfig }) => {
        return { layerDetails, chartConfig: completeChart(layerDetails, chartConfig) }
      },
    )
  }

  private _loadFeatureLayers(): void {
    this.sources = this.charts.map(({ layerDetails: { polygonLayerInfo: info } }) =>
      info.url ? new Source(info) : null,
    )
  }

  // Location

  _initWorkflow(location: Graphic, source?: SearchSource | null): void {
    if (source) this._updateOpenPanels(source.featureLayer?.url)
    this._highlightSelectedLocation()
    this.goTo(location.geometry!)
    void this._loadFeatures(location)
  }

  /** If the user has searched in a chart's layer, highlights a chart of that layer. */
  private _updateOpenPanels(url: string | null | undefined): void {
    const isOfLayer = (entry: ChartEntry) => isSameUrl(entry.layerDetails.polygonLayerInfo.url, url)
    const current = this.charts[this.panesState.highlightedChartIndex]
    const first = this.charts.findIndex(isOfLayer)
    if (first >= 0 && !(current && isOfLayer(current))) this.panesState.highlightedChartIndex = first
  }

  _clearResults(): void {
    this.cancelRefresh()
    this.stopLoading(this.resultsNode)
    this.markers.clear()
    this.clearCharts()
  }

  private clearCharts(): void {
    this.results = []
    this.accordionPanel?.destroy()
    this.accordionPanel = null
    if (this.sources.some(Boolean)) this.showMessage('')
  }

  private cancelRefresh(): void {
    this.refreshController.abort()
    this.refreshController = new AbortController()
  }

  // The charts of a location

  _loadFeatures({ geometry }: Graphic): Promise<void> {
    if (!geometry || !this.sources.some(Boolean)) return Promise.resolve()
    this.clearCharts()
    Chart.prepare()
    return this.load(
      async (signal) => {
        const results = await this.readCharts(geometry, signal)
        const isEmpty = !results.some(({ chartData }) => chartData)
        if (isEmpty && results.some(({ hasFailed }) => hasFailed)) throw new Error(this.nls.chartsFailed)
        return results
      },
      (results) => {
        this.results = results
        const indexes = [this.panesState.highlightedChartIndex, ...results.keys()]
        const shownIndex = indexes.find((index) => results[index]?.chartData)
        if (shownIndex === undefined) this.showMessage(this.nls.errMsgNoResultsFound)
        else {
          this._initAccordionPane(true)
          this.finder.announce(results[shownIndex]!.selectedFeature!, this.sources[shownIndex]!.layer)
        }
      },
      this.resultsNode,
    )
  }

  private readCharts(location: Geometry, signal: AbortSignal): Promise<ChartResult[]> {
    return Promise.all(this.charts.map((entry, index) => this.readChart(entry, index, location, signal)))
  }

  /** Never rejects, so that the other charts appear even if this one fails. */
  private async readChart(
    entry: ChartEntry,
    index: number,
    location: Geometry,
    signal: AbortSignal,
  ): Promise<ChartResult> {
    const layer = this.sources[index]?.layer
    if (!layer) return { entry }
    try {
      const selectedFeature = await findFeature(layer, location, this.map, signal)
      if (!selectedFeature) return { entry }
      const { relatedLayerInfo } = entry.layerDetails
      const { records, isComplete } = await findRelated(layer, selectedFeature, relatedLayerInfo, signal)
      if (!records.length) return { entry }
      return { entry, selectedFeature, chartData: createChartData(entry, records), isComplete }
    } catch (error) {
      if (!signal.aborted) console.error(`The chart "${entry.chartConfig.sectionTitle}" failed.`, error)
      return { entry, hasFailed: true }
    }
  }

  private _initAccordionPane(shouldZoom: boolean): void {
    const { nls, results, panesState, accordionContainer } = this
    const focused = this.accordionPanel?.focusedPane ?? -1
    this.accordionPanel?.destroy()
    this.accordionPanel = new Accordion(nls, results, panesState)
    this.accordionPanel.placeAt(accordionContainer, 'only')
    this.showMessage('')
    accordionContainer.classList.remove('corvaneCTHidden')
    const listenToSelection = () =>
      this.accordionPanel!.on('chartSelected', (index) => this.showOnMap(index, true))
    if (shouldZoom) listenToSelection()
    this.accordionPanel.initAccordionPane()
    if (!shouldZoom) listenToSelection()
    this.accordionPanel.focusPane(focused)
    this.accordionPanel.on('try-again', () => this.finder.place && void this._loadFeatures(this.finder.place))
  }

  /** Shows a chart's layer and feature on the map. */
  private showOnMap(index: number, shouldZoom = false): void {
    const { markers } = this
    const { entry, selectedFeature } = this.results[index] ?? {}
    if (!entry || !this.mapHandles) return
    void this.showOnly(index)
    if (!selectedFeature) return
    if (shouldZoom) this.goTo(selectedFeature)
    markers.clear()
    this._highlightSelectedChartFeature(selectedFeature)
    this._highlightSelectedLocation()
  }

  /** Shows only the highlighted chart's layer, and hides those of the other charts. */
  private async showOnly(index: number): Promise<void> {
    const model = await LayerInfos.getInstance(this.map, this.map.itemInfo)
    if (!this.mapHandles || index !== this.panesState.highlightedChartIndex) return
    const infos = this.charts.map((entry) => entry.layerDetails.polygonLayerInfo)
    const layers = infos.map(({ url, title }) => model.findAt(url, title))
    for (const info of layers) if (info) this.visibilityOverrides.set(info, info === layers[index])
  }

  /** Moves the map to a location or feature. For a point, the scale stays the same. */
  private goTo(target: Geometry | Graphic): void {
    const { map } = this
    goTo(map, target, { scale: Number.POSITIVE_INFINITY, expand }).catch((error) => {
      if (!map.destroyed) console.error(error)
    })
  }

  private _highlightSelectedLocation(): void {
    const { geometry } = this.finder.place ?? {}
    const { graphicLocationSymbol } = this.config.generalSettings?.symbol ?? {}
    if (geometry instanceof Point)
      this.markers.add(new Graphic(geometry, locationSymbol(graphicLocationSymbol)))
  }

  private _highlightSelectedChartFeature({ geometry }: Graphic): void {
    if (geometry)
      this.markers.add(new Graphic(geometry, featureSymbol(geometry, this.panesState.selectedThemeColor)))
  }

  /** Reloads the charts of the current location regularly. A chart that fails to load stays as it is. */
  private refreshRegularly(): Handle {
    const minutes = Number(this.config.generalSettings?.refreshInterval) || 0
    return minutes > 0 ? repeat(minutes * 60_000, () => void this.refresh()) : handles()
  }

  private async refresh(): Promise<void> {
    const { finder, refreshController } = this
    if (!finder.place?.geometry || !this.accordionPanel) return
    const newResults = await this.readCharts(finder.place.geometry, refreshController.signal)
    if (refreshController.signal.aborted) return
    this.results = newResults.map((result, index) => (result.hasFailed ? this.results[index]! : result))
    this._initAccordionPane(false)
  }

  /** Hides the charts, and shows a text instead, if there is one. */
  private showMessage(text: string): void {
    this.errorNode.textContent = text
    this.errorNode.classList.toggle('corvaneCTHidden', !text)
    this.accordionContainer.classList.add('corvaneCTHidden')
  }
}
