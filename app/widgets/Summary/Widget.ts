import Graphic from 'corvane/graphic'
import InfoTemplate from 'corvane/InfoTemplate'
import { substitute } from 'corvane/lang'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import { getShownExtent } from 'corvane/layers/features/shownFeatures'
import type { GraphicPointerEvent } from 'corvane/layers/GraphicsLayer'
import Retry from 'corvane/layers/Retry'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import goTo from 'corvane/map/goTo'
import { openPopupFor } from 'corvane/map/showFeatures'
import { areClicksTaken } from 'corvane/map/takeClicks'
import type { LiveAppConfig } from 'kesto/AppConfig'
import BaseWidget from 'kesto/BaseWidget'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import loadStyleColor from 'kesto/loadStyleColor'
import showFailure from 'kesto/utils/showFailure'
import showIncompleteNote from 'kesto/utils/showIncompleteNote'
import textColorOn from 'kesto/utils/textColorOn'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import { fillTemplate } from 'toolkit/template'
import ClusterLayer from './ClusterLayer'
import OdometerCounter from './c'
import FeaturesInView from './FeaturesInView'
import FieldFilter, { type Choice } from './FieldFilter'
import type texts from './nls/strings.json'
import type SummaryConfig from './SummaryConfig'
import type { SummaryLayer } from './SummaryConfig'
import summarize, { counterText, type SummaryEntry } from './summarize'

const digitsNumber = 17
/** The width of a counter, in pixels. */
const counterWidth = 220
const dotWidth = 20

/** Shows the number of a layer's features in the map's view, and statistics of their fields, on rolling counters. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-summary'

  declare config: SummaryConfig
  /** The layer to summarize, once it's on the map. */
  targetLayer: FeatureLayer | null = null
  /** The configured settings, with field names as the layer spells them. */
  private summaryLayer: SummaryLayer = {}
  clusterLayer!: ClusterLayer
  /** The number of features, followed by the configured statistics. */
  fields: SummaryEntry[] = []
  aliases: string[] = []
  /** The value of each entry in `fields`, or null if there is none. */
  sumData: (number | null)[] = []
  visCount = 1
  pageCount = 0
  page = 0
  filterNode = this.attached<HTMLSelectElement>('filterNode')

  private counters: OdometerCounter[] = []
  private filter: FieldFilter | null = null
  private featureReader: FeaturesInView | null = null
  private layerListeners: Handle | null = null

  override startup(): void {
    super.startup()
    const { map, label } = this
    this.counters = [0, 1, 2, 3].map((index) => this.makeCounter(this.attached(`counter${index}Node`)))
    this.clusterLayer = new ClusterLayer({
      id: label,
      map,
      clusterSize: 120,
      color: '#6e6e6e',
      features: [],
      visible: false,
    })
    map.addLayer(this.clusterLayer)
    this.own({ remove: () => this.clearLayer() })
    this.own({ remove: () => map.removeLayer(this.clusterLayer) })
    this.own(this.clusterLayer.on('click', (event) => this._clusterClick(event)))
    showMarkup(this.attached('labelNode'), label)
    void this._getStyleColor()
    this.own(map.on('extent-change', () => this._summarize()))
    this.listen(this.filterNode, 'change', () => this._setFilter())
    void this.load(
      () => LayerInfos.getInstance(map, map.itemInfo),
      (model) => {
        // If the layer's service is slow, the layer is added later, and users can remove it.
        this.own(
          model.on('layerInfosChanged', () => {
            if (this.targetLayer?.getMap()) return
            this.clearLayer()
            this._processOperationalLayers(model)
          }),
        )
        this._processOperationalLayers(model)
      },
      this.domNode,
    )
    this.watchSize(() => this.resize(), this.containerNode)
  }

  override onOpen(): void {
    this._populateFilterValues()
    this._updateLayerVisibility()
    this._summarize()
  }

  override onClose(): void {
    this.featureReader?.stop()
    this.stopLoading(this.attached('footerContentNode'))
    this.clusterLayer.hidePopup()
    this._updateLayerVisibility()
  }

  /** Restores the layer, and clears everything that the widget has shown of it. */
  private clearLayer(): void {
    this.featureReader?.stop()
    this.stopLoading(this.attached('footerContentNode'))
    this.layerListeners?.remove()
    this.filter?.select('')
    this.targetLayer?.resume(this)
    this.featureReader = this.layerListeners = this.filter = this.targetLayer = null
    this.clusterLayer.hide()
    this.fields = []
    this._loadPages()
    this.filterNode.replaceChildren()
    this._populateFilterValues()
  }

  override onAppConfigChanged(appConfig: LiveAppConfig): void {
    void this._getStyleColor(appConfig)
  }

  override resize(): void {
    if (this._countVisibleCounters() !== this.visCount) this._loadPages()
  }

  async _getStyleColor(appConfig = this.appConfig): Promise<void> {
    const color = await loadStyleColor(appConfig)
    Object.assign(this.attached('footerNode').style, { background: color, color: textColorOn(color) })
    if (!this.destroyed) this.clusterLayer.setColor(color)
  }

  private makeCounter(node: HTMLElement): OdometerCounter {
    const images = `${this.folderUrl}images/`
    const counter = new OdometerCounter(node, {
      digitsNumber,
      direction: OdometerCounter.ScrollDirection.Upwards,
      characterSet: '0123456789.,- ',
      charsImageUrl: `${images}c.png`,
      markerImageUrl: `${images}m.png`,
      imageDensity: 2,
    })
    counter.value = 0
    return counter
  }

  // The layer

  _processOperationalLayers(model: LayerInfos): void {
    const { map, config, nls } = this
    const { id, name: title, layerUrl: url } = config.summaryLayer ?? {}
    const info = model.findStored({ id, title, url })
    const layer = info?.layerObject as FeatureLayer | undefined
    if (layer?.addFilter) this._setLayer(layer)
    // If the layer was on the map before, it was removed. Its service isn't the problem.
    else if (info === null && !this.summaryLayer.id)
      this.showMessage(`${kestoNls.layerChooserFromMap.failed} ${title || id}`)
    else if (id && !map.itemInfo?.itemData.operationalLayers) this.showMessage(nls.missingLayerInWebMap)
    else this.showMessage(nls.missingSummaryLayerInConfig)
  }

  private _setLayer(layer: FeatureLayer): void {
    this.targetLayer = layer
    this.summaryLayer = withLayerFieldNames(this.config.summaryLayer!, layer.fields)
    this.showMessage()
    this._configureFields(layer)
    this._loadPages()
    this.featureReader = this.watchLayer(layer)
    if (this.state !== 'closed') this.onOpen()
  }

  private _configureFields({ fields }: FeatureLayer): void {
    const featureCountLabel = this.config.featureCountLabel || this.nls.count
    const configured = (this.summaryLayer.fields ?? []).map((entry) =>
      this.hasField(entry) ? entry : { ...entry, field: entry.field.trim() },
    )
    this.fields = [{ type: 'COUNT', field: '', label: featureCountLabel }, ...configured]
    const aliasOf = (field: string) => fields.find(({ name }) => name === field)?.alias ?? field
    this.aliases = this.fields.map((entry) => {
      const alias = entry.label || aliasOf(entry.field)
      return this.hasField(entry) ? alias : `${alias}: ${this.nls.missing}`
    })
    this.sumData = this.fields.map(() => 0)
    const visibleCount = Math.min(this.counters.length, this.shownEntries.length)
    this.containerNode.style.setProperty('--counter-count', String(visibleCount))
  }

  private showMessage(message = '', tryAgain?: () => void): void {
    showFailure(this.attached('messageNode'), message, tryAgain)
    this.containerNode.hidden = !this.targetLayer
  }

  // Clusters

  private get showsClusters(): boolean {
    return !!this.config.displayCluster && this.targetLayer?.geometryType === 'corvaneGeometryPoint'
  }

  /** Shows clusters instead of the layer, without changing whether the layer is turned on. */
  _updateLayerVisibility(): void {
    if (!this.showsClusters) return
    const isOpen = this.state !== 'closed'
    if (isOpen) this.targetLayer!.suspend(this)
    else this.targetLayer!.resume(this)
    this.showClusters(isOpen)
  }

  private showClusters(isShown: boolean): void {
    this.clusterLayer.setVisibility(isShown && this.showsClusters && this.state !== 'closed')
  }

  _clusterClick(event: GraphicPointerEvent): void {
    if (areClicksTaken(this.map)) return
    const { Count: count, Data: features } = event.graphic.attributes as { Count: number; Data: Graphic[] }
    const values = this.summarize(features)
    const content = make('div')
    for (const index of this.shownEntries)
      content.append(`${this.aliases[index]}: ${values[index] ?? ''}`, make('br'), make('br'))
    const title = fillTemplate(count === 1 ? this.nls.feature : this.nls.features, { count })
    // Show this as a feature's pop-up, because phones show no other content.
    this.clusterLayer.popupFeatures = [
      new Graphic(event.mapPoint, null, null, new InfoTemplate(title, content)),
    ]
    void openPopupFor(this.map, this.clusterLayer.popupFeatures)
    event.stopPropagation()
  }

  // The filter

  private _populateFilterValues(): void {
    const { targetLayer: layer, summaryLayer, filterNode } = this
    const name = summaryLayer.filterField
    const field = name ? layer?.fields.find((candidate) => candidate.name === name) : undefined
    const footer = this.attached('footerContentNode')
    footer.hidden = !field
    if (!layer || !field || filterNode.length) return
    const filter = new FieldFilter(layer, field)
    this.filter = filter
    void this.load(
      (signal) => filter.readChoices(signal),
      (choices) => this.populateOptions(choices),
      footer,
    )
  }

  private populateOptions(choices: Choice[]): void {
    const allOption: Choice = ['', this.nls.all]
    this.filterNode.replaceChildren(
      ...[allOption, ...choices].map(([value, label]) => new Option(label, value)),
    )
  }

  /** Shows and counts only the features with the selected value, and zooms to them. */
  _setFilter(): void {
    const { filter, map, targetLayer } = this
    if (!filter) return
    filter.select(this.filterNode.value)
    const expand = targetLayer!.url ? 1.5 : 2
    void this.load(
      (signal) => getShownExtent(targetLayer!, map.spatialReference, signal),
      (extent) => {
        // For a single point, the scale stays the same.
        if (extent) goTo(map, extent, { scale: Number.POSITIVE_INFINITY, expand }).catch(console.error)
      },
      this.attached('footerContentNode'),
    )
  }

  // The values

  _summarize(): void {
    if (this.state !== 'closed') void this.featureReader?.read()
  }

  /** Whether the layer still has the entry's field. If not, only this value is missing. */
  private hasField({ type, field }: SummaryEntry): boolean {
    return type === 'COUNT' || this.targetLayer!.fields.some(({ name }) => name === field)
  }

  private summarize(features: Graphic[]): (number | null)[] {
    const { fields } = this
    return summarize(features, fields).map((value, index) => (this.hasField(fields[index]!) ? value : null))
  }

  private watchLayer(layer: FeatureLayer): FeaturesInView {
    const { containerNode, map, fields, showsClusters } = this
    const available = fields.slice(1).filter((entry) => this.hasField(entry))
    const reader = new FeaturesInView(layer, map, {
      outFields: available.map(({ field }) => field),
      returnGeometry: showsClusters,
    })
    reader.on('begin', () => (containerNode.ariaBusy = 'true'))
    reader.on('features', (found) => {
      if (showsClusters) this.clusterLayer.setFeatures(found)
      this.showValues(this.summarize(found))
    })
    const tryAgain = () => {
      this.showMessage()
      reader.stop()
      this._summarize()
    }
    // Try again automatically, because there may be no one to click.
    const update = () => this._summarize()
    const retry = new Retry(update)
    this.layerListeners = handles(
      { remove: () => retry.stop() },
      // If the user turns off the layer in a list, hide its clusters, too.
      layer.on('visibility-change', ({ visible }) => this.showClusters(visible)),
      layer.on('definition-change', update),
      layer.on('edits-complete', update),
      layer.on('refresh', update),
    )
    reader.on('late', () => this.showMessage(loadingTexts.slow, tryAgain))
    reader.on('end', ({ error, isComplete }) => {
      containerNode.ariaBusy = null
      this.showMessage()
      if (!error) {
        retry.stop()
        showIncompleteNote(this.attached('messageNode'), isComplete)
        return
      }
      retry.schedule()
      console.error(error)
      this.showValues([])
      this.showMessage(this.nls.failed, tryAgain)
    })
    return reader
  }

  private showValues(values: (number | null)[]): void {
    this.sumData = values
    this._updateCounters()
  }

  // The counters

  /** The indexes of the entries that are shown. */
  private get shownEntries(): number[] {
    return [...this.fields.keys()].slice(this.config.showFeatureCount ? 0 : 1)
  }

  private _countVisibleCounters(): number {
    const visibleCount = Math.floor(this.containerNode.clientWidth / counterWidth)
    return Math.min(this.counters.length, Math.max(1, visibleCount))
  }

  /** Divides the counters into pages, with as many on each as there is room for. */
  _loadPages(): void {
    const first = this.page * this.visCount
    this.visCount = this._countVisibleCounters()
    this.pageCount = Math.ceil(this.shownEntries.length / this.visCount)
    const list = this.attached('pagesListNode')
    const dots =
      this.pageCount > 1 ? Array.from({ length: this.pageCount }, (_, page) => this.makeDot(page)) : []
    list.style.width = `${dotWidth * dots.length}px`
    list.replaceChildren(...dots)
    this._setPage(Math.floor(first / this.visCount))
  }

  private makeDot(page: number): HTMLElement {
    const dot = make('li', '', { id: `pageSum${page}`, onclick: () => this._setPage(page) })
    const ariaLabel = substitute({ page: page + 1 }, this.nls.page)
    dot.append(make('button', '', { type: 'button', ariaLabel }))
    return dot
  }

  _setPage(page: number): void {
    this.page = page
    for (const [index, dot] of [...this.attached('pagesListNode').children].entries())
      dot.firstElementChild!.ariaCurrent = index === page ? 'page' : null
    this._updateCounters()
  }

  private _updateCounters(): void {
    const start = this.page * this.visCount
    const entries = this.shownEntries.slice(start, start + this.visCount)
    for (const [slot, counter] of this.counters.entries()) {
      const index = entries[slot]
      const container = counter.wrapper.parentElement!
      container.hidden = index === undefined
      if (index === undefined) continue
      container.lastElementChild!.textContent = this.aliases[index]!
      const text = counterText(this.sumData[index] ?? null, digitsNumber)
      if (text !== counter.value) counter.setValue(text)
    }
  }
}
