import type Geometry from 'corvane/geometry/Geometry'
import type Graphic from 'corvane/graphic'
import ServiceError from 'corvane/io/ServiceError'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import describeRecords from 'corvane/layers/features/describeRecords'
import joinConditions from 'corvane/layers/features/joinConditions'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import goTo from 'corvane/map/goTo'
import SimpleRenderer from 'corvane/renderers/SimpleRenderer'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type Query from 'corvane/tasks/query'
import BaseWidget from 'kesto/BaseWidget'
import Chart from 'kesto/controls/Chart'
import DrawBox from 'kesto/controls/DrawBox'
import Message from 'kesto/controls/Message'
import Popup from 'kesto/controls/Popup'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import { getRandomString, localizeNumber } from 'kesto/utils/texts'
import { fieldOf } from 'rules/fields/getCodedValueName'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import type ChartConfig from './ChartConfig'
import { type ChartTask, fieldsOf } from './ChartConfig'
import completeChart from './defaults'
import type texts from './nls/strings.json'
import Preview, { type ChartArgs } from './Preview'
import readFeatures from './readFeatures'
import type { LayerDefinition } from './ValueFormatter'

type PageName = 'chartList' | 'chartParams' | 'chartResults'

const pages: PageName[] = ['chartList', 'chartParams', 'chartResults']

/** Draws charts of the features that match configured tasks, and shows these features on the map. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-chart'

  declare config: ChartConfig & Record<string, unknown>
  preview!: Preview
  drawBox!: DrawBox
  previewPopup: Popup | null = null
  /** The result of the last successful run. */
  previewArgs: ChartArgs | null = null
  tempResultLayer: GraphicsLayer | null = null
  currentAttrs: { config: ChartTask; layerInfo: LayerDefinition } | null = null

  private page: PageName = 'chartList'
  /** The descriptions of the tasks' layers, each read once. */
  private definitions = new Map<ChartTask, LayerDefinition>()
  private cbxUseSpatial = this.attached<HTMLInputElement>('cbxUseSpatial')
  private cbxUseMapExtent = this.attached<HTMLInputElement>('cbxUseMapExtent')
  private cbxDrawGraphic = this.attached<HTMLInputElement>('cbxDrawGraphic')
  private progressNode = this.attached('progressNode')

  override startup(): void {
    super.startup()
    const { map, nls } = this
    this.cbxUseMapExtent.name = this.cbxDrawGraphic.name = `Chart_${getRandomString()}`
    this.attached('btnClear').textContent = kestoNls.drawBox.clear
    this.drawBox = this.own(new DrawBox({ map, types: ['polygon'], showClear: true, keepOneGraphic: true }))
    this.drawBox.placeAt(this.attached('drawBoxNode'))
    this.preview = this.own(new Preview({ nls, map, showZoomIcon: true })).placeAt(
      this.attached('resultNode'),
    )
    this.preview.on('zoomin', () => this._createBigPreview())
    for (const input of [this.cbxUseSpatial, this.cbxUseMapExtent, this.cbxDrawGraphic])
      this.listen(input, 'change', () => this.updateAreaOptions())
    this.listen(this.attached('btnApply'), 'click', () => this._onBtnApplyClicked())
    this.listen(this.attached('btnToList'), 'click', () => this.showPage('chartList'))
    this.listen(this.attached('btnToParams'), 'click', () => {
      this.stopReading()
      this.showPage('chartParams')
    })
    this.listen(this.attached('btnClear'), 'click', () => {
      this.clearResults()
      this.showPage('chartParams')
    })
    this.own({ remove: () => this.clearResults() })
    this.listTasks()
  }

  override onOpen(): void {
    if (this.tempResultLayer) this.map.addLayer(this.tempResultLayer)
  }

  /** Keeps the charts for the next time, but removes everything from the map. */
  override onClose(): void {
    this.previewPopup?.close()
    this.drawBox?.reset()
    if (this.tempResultLayer) this.map.removeLayer(this.tempResultLayer)
    if (this.page !== 'chartResults' || this.previewArgs) return
    this.stopReading()
    this.showPage('chartParams')
  }

  override resize(): void {
    this.preview?.resize()
  }

  // The tasks

  private listTasks(): void {
    const charts = this.config?.charts
    const isValid = Array.isArray(charts)
    this.attached('invalidConfigNode').hidden = isValid
    this.attached('noChartTipSection').hidden = !isValid || charts.length > 0
    this.attached('tipNode').hidden = !isValid || !charts.length
    if (!isValid) return
    for (const task of charts) {
      const name = stripHTML(task.name)
      const button = make('button', 'single-chart', { type: 'button', title: name })
      button.append(make('span', 'chart-name-div', { textContent: name }))
      this.listen(button, 'click', () => this.selectTask(task, button))
      const entry = make('li')
      entry.append(button)
      this.attached('chartsNode').append(entry)
    }
  }

  private selectTask(task: ChartTask, button: HTMLElement): void {
    for (const other of this.attached('chartsNode').querySelectorAll('.single-chart'))
      other.classList.toggle('kesto-state-active', other === button)
    void this.load(
      async (signal) => {
        const layerInfo = this.definitions.get(task) ?? (await this.readDefinition(task, signal))
        return { config: this.removeMissingFields(task, layerInfo), layerInfo }
      },
      ({ config, layerInfo }) => {
        this.currentAttrs = { config, layerInfo }
        this.definitions.set(task, layerInfo)
        this.attached('paramsTitle').textContent = stripHTML(task.name)
        const isTable = layerInfo.type === 'Table'
        if (isTable) this.cbxUseSpatial.checked = false
        this.cbxUseSpatial.parentElement!.hidden = isTable
        this.updateAreaOptions()
        this.showPage('chartParams')
      },
      this.attached('descriptionNode'),
    )
  }

  /**
   * Removes fields that the layer no longer has, which would be drawn as zeros. The description says which ones are
   * missing. If that leaves nothing to draw, throws an error.
   */
  private removeMissingFields(task: ChartTask, layer: LayerDefinition): ChartTask {
    const chart = withLayerFieldNames(structuredClone(task), layer.fields)
    const exists = (name: string) => !layer.fields?.length || !!fieldOf(layer.fields, name)
    const missing = fieldsOf(chart).filter((name) => !exists(name))
    if (missing.length) {
      const text = this.nls.gone.replace('${field}', () => missing.join(', '))
      chart.valueFields = chart.valueFields?.filter(exists)
      chart.description = `${text} ${chart.description ?? ''}`
      if (!chart.valueFields?.length || !fieldsOf(chart).every(exists)) throw new Error(text)
    }
    return completeChart(chart, layer)
  }

  private async readDefinition({ url }: ChartTask, signal: AbortSignal): Promise<LayerDefinition> {
    try {
      return await describeRecords<LayerDefinition>(url, { signal })
    } catch (error) {
      throw this.toUserError(error)
    }
  }

  /** The error that the user sees. Its cause is only for the console. */
  private toUserError(cause: unknown): Error {
    const { noPermissionsMsg, queryError } = this.nls
    const isRefused = cause instanceof ServiceError && (cause.httpCode === 403 || cause.code === 403)
    return new Error(isRefused ? noPermissionsMsg : queryError, { cause })
  }

  // The search area

  private updateAreaOptions(): void {
    const isDrawn = this.cbxUseSpatial.checked && this.cbxDrawGraphic.checked
    this.attached('areasNode').hidden = !this.cbxUseSpatial.checked
    this.attached('drawBoxNode').hidden = !isDrawn
    if (!isDrawn) this.drawBox.reset()
  }

  /** Null when no shape was drawn. */
  private getSearchArea(): Geometry | null {
    if (this.cbxUseMapExtent.checked) return this.map.extent
    return this.drawBox.drawLayer.graphics[0]?.geometry ?? null
  }

  // The charts

  _onBtnApplyClicked(): void {
    const { currentAttrs, map, nls } = this
    if (!currentAttrs) return
    const { config, layerInfo: layerDefinition } = currentAttrs
    const geometry = this.cbxUseSpatial.checked ? this.getSearchArea() : null
    if (this.cbxUseSpatial.checked && !geometry) {
      new Message({ text: nls.specifySpatialFilterMsg })
      return
    }
    this.clearResults()
    this.drawBox.reset()
    this.showPage('chartResults')
    Chart.prepare()
    const query = {
      geometry,
      outSpatialReference: map.spatialReference,
      returnGeometry: true,
      outFields: fieldsOf(config),
    }
    void this.load(
      async (signal) => {
        try {
          const mapFilter = await this.readMapFilter(config)
          return await readFeatures(config.url, { ...query, ...mapFilter }, this.trackProgress(signal))
        } catch (error) {
          throw this.toUserError(error)
        } finally {
          if (!signal.aborted) this.progressNode.hidden = true
        }
      },
      (featureSet) => this.showResults({ config, layerDefinition, featureSet }),
      this.attached('resultNode'),
    )
  }

  /** The chart's filter, combined with the filters and the time that currently apply to its layer on the map. */
  private async readMapFilter({ url, name: title, filter }: ChartTask): Promise<Partial<Query>> {
    const model = await LayerInfos.getInstance(this.map, this.map.itemInfo)
    const info = model.findAt(url, title)
    const layer = (await info?.getLayerObject()) as Partial<FeatureLayer> | null | undefined
    return {
      where: joinConditions(filter?.expr, layer?._addedFilterExpression) ?? '1=1',
      timeExtent: layer?._time,
    }
  }

  /** Shows the progress of a long read. */
  private trackProgress(signal: AbortSignal) {
    let [done, total] = [0, 0]
    const showProgress = () => {
      if (!total || signal.aborted) return
      this.progressNode.hidden = false
      this.progressNode.textContent = this.nls.progress
        .replace('${done}', localizeNumber(done)!)
        .replace('${total}', localizeNumber(total)!)
    }
    return {
      signal,
      setTotal: (count: number) => {
        total = count
        showProgress()
      },
      advance: (count: number) => {
        done += count
        showProgress()
      },
    }
  }

  private showResults(result: ChartArgs): void {
    const { features } = result.featureSet
    const layer = this.drawFeatures(features, result.config)
    this.previewArgs = { ...result, resultLayer: layer }
    this.preview.createCharts(this.previewArgs)
    if (this.state !== 'closed') void goTo(this.map, features)
  }

  private drawFeatures(features: Graphic[], { symbol }: ChartTask): GraphicsLayer {
    const layer = new GraphicsLayer()
    layer.setRenderer(new SimpleRenderer(fromJson(symbol)))
    for (const feature of features) layer.add(feature)
    this.tempResultLayer = layer
    if (this.state !== 'closed') this.map.addLayer(layer)
    return layer
  }

  private stopReading(): void {
    this.stopLoading(this.attached('resultNode'))
    this.progressNode.hidden = true
  }

  private clearResults(): void {
    this.stopReading()
    this.preview.clear()
    if (this.tempResultLayer) this.map.removeLayer(this.tempResultLayer)
    this.tempResultLayer = this.previewArgs = null
  }

  /** Shows the same charts in a window that is nearly as large as the page. */
  _createBigPreview(): void {
    const { previewArgs, map, nls } = this
    const { clientWidth, clientHeight } = document.body
    if (!previewArgs || Math.min(clientWidth, clientHeight) < 140) return
    const preview = new Preview({ nls, map, isBigPreview: true })
    const popup = new Popup({
      title: nls._widgetLabel,
      content: preview,
      getSize: (page) => ({ width: page.clientWidth - 40, maxHeight: page.clientHeight - 40 }),
      onClose: () => {
        this.previewPopup = null
      },
    })
    popup.own(preview)
    this.previewPopup = popup
    const { currentConfig: config, currentKind: initialKind } = this.preview
    preview.createCharts({ ...previewArgs, ...(config && { config }), initialKind })
  }

  // The pages

  /**
   * Shows a page. Later ones slide in from the right, earlier ones from the left. In RTL languages, it's the reverse.
   */
  private showPage(name: PageName): void {
    if (name === this.page) return
    const isNext = pages.indexOf(name) > pages.indexOf(this.page)
    this.page = name
    for (const page of pages) this.attached(page).hidden = page !== name
    const node = this.attached(name)
    const from = isNext === isRTL ? '-100%' : '100%'
    const duration = Number.parseFloat(getComputedStyle(node).getPropertyValue('--kesto-duration')) || 0
    node.animate([{ translate: from }, { translate: 0 }], { duration, easing: 'ease-out' })
    node.tabIndex = -1
    node.focus({ preventScroll: true })
  }
}
