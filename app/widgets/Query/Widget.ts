import type Geometry from 'corvane/geometry/Geometry'
import type Graphic from 'corvane/graphic'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import goTo from 'corvane/map/goTo'
import SimpleRenderer from 'corvane/renderers/SimpleRenderer'
import { fromJson } from 'corvane/symbols/jsonUtils'
import BaseWidget from 'kesto/BaseWidget'
import DrawBox from 'kesto/controls/DrawBox'
import FilterParameters from 'kesto/controls/FilterParameters'
import Message from 'kesto/controls/Message'
import FilterUtils from 'kesto/filterUtils'
import { hidePopupOf } from 'kesto/utils/popups'
import showIncompleteNote from 'kesto/utils/showIncompleteNote'
import { getRandomString, localizeNumber } from 'kesto/utils/texts'
import { reCreateObject } from 'kesto/utils/values'
import readSortEntry from 'rules/where/readSortEntry'
import { controlOf } from 'toolkit/Control'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import createResultLayer from './createResultLayer'
import createResultPopup from './createResultPopup'
import completeQuery from './defaults'
import describeResult, { formatsOf } from './describeResult'
import type texts from './nls/strings.json'
import { isValidConfig, type QueryConfig } from './QueryConfig'
import ResultItem from './ResultItem'
import SingleTask, {
  getQueryType,
  type QueryResult,
  queryTypes,
  type TaskEntry,
  type TaskState,
} from './SingleTask'
import showResult from './showResult'

type Page = 'queryList' | 'queryParams' | 'queryResults'
const pages: Page[] = ['queryList', 'queryParams', 'queryResults']
const batchSize = 100

/** Lets users select a query that the author has set up, enter the values that it asks for, and browse the results. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-query'

  declare config: QueryConfig
  isValidConfig = false
  currentSingleTask: SingleTask | null = null
  /** The results of the last run, unless they are kept as a layer of the map. */
  tempResultLayer: GraphicsLayer | null = null
  parameters!: FilterParameters
  drawBox!: DrawBox

  private queriesTbody = this.attached('queriesTbody')
  private statusNode = make('div')
  private resultsTbody = this.attached('resultsTbody')
  private moreNode = this.attached('moreNode')
  private resultsNumberDiv = this.attached('resultsNumberDiv')
  private cbxUseSpatial = this.attached<HTMLInputElement>('cbxUseSpatial')
  private cbxUseMapExtent = this.attached<HTMLInputElement>('cbxUseMapExtent')
  private cbxDrawGraphic = this.attached<HTMLInputElement>('cbxDrawGraphic')
  private cbxOperational = this.attached<HTMLInputElement>('cbxOperational')
  /** The shape that the last run was limited to. It reappears when the user returns to the parameters. */
  private searchShape?: Graphic
  /** The shape that was on the map when the widget was closed. */
  private hiddenShape?: Graphic
  /** Runs whose results are kept as a layer. They continue even if the list shows another run. */
  private layerRuns = new Map<SingleTask, AbortController>()
  /** Results that aren't in the list yet. */
  private unlisted: (() => ResultItem)[] = []
  private selected: ResultItem | null = null
  /** Loads more results when the end of the list becomes visible. */
  private endObserver = new IntersectionObserver((entries) => {
    if (entries.at(-1)!.isIntersecting) this.loadMore()
  })

  override startup(): void {
    super.startup()
    this.parameters = this.own(new FilterParameters({}, this.attached('parametersDiv')))
    this.drawBox = this.own(
      new DrawBox({ map: this.map, keepOneGraphic: true, showClear: true }, this.attached('drawBox')),
    )
    this.cbxUseMapExtent.name = this.cbxDrawGraphic.name = `Query_${getRandomString()}`
    this.own({ remove: () => this.endObserver.disconnect() })
    this.listen(this.cbxUseSpatial, 'change', () => this.updateAreaOptions())
    this.listen(this.cbxUseMapExtent, 'change', () => this.updateAreaOptions())
    this.listen(this.cbxDrawGraphic, 'change', () => this.updateAreaOptions())
    this.listen(this.attached('btnApply'), 'click', () => this._onBtnApplyClicked())
    this.listen(this.parameters.domNode, 'keydown', ({ key, target, defaultPrevented }) => {
      const isParameter = target instanceof HTMLInputElement && !defaultPrevented
      if (key === 'Enter' && isParameter) this._onBtnApplyClicked()
    })
    this.listen(this.attached('btnClearAll'), 'click', () => {
      this.clearResults()
      this.show('queryList')
    })
    this.listen(this.attached('btnBackToList'), 'click', () => this.show('queryList'))
    this.listen(this.attached('btnBackToParams'), 'click', () => {
      // Results that are kept as a layer continue to load.
      if (this.tempResultLayer) this.stopLoading(this.moreNode)
      if (this.searchShape) this.drawBox.addGraphic(this.searchShape)
      this.show('queryParams')
    })
    this.listen(this.resultsTbody, 'click', (event) => this._onResultsTableClicked(event))
    this.updateAreaOptions()
    this.listTasks()
  }

  /** Hides the results and the drawn shape until the widget opens again. */
  override onClose(): void {
    const [shape] = this.drawBox.drawLayer.graphics
    this.drawBox.reset()
    this.hiddenShape = shape
    if (!this.tempResultLayer) return
    hidePopupOf(this.map, this.tempResultLayer)
    this.tempResultLayer.hide()
  }

  override onOpen(): void {
    if (this.hiddenShape) this.drawBox.addGraphic(this.hiddenShape)
    this.tempResultLayer?.show()
  }

  override destroy(): void {
    for (const run of this.layerRuns.values()) run.abort()
    this.dropTemporaryLayer()
    super.destroy()
  }

  // The list of queries

  private listTasks(): void {
    this.isValidConfig = isValidConfig(this.config)
    const tasks = this.isValidConfig ? this.config.queries : []
    this.attached('invalidConfigNode').hidden = this.isValidConfig
    this.attached('noQueryTipSection').hidden = !this.isValidConfig || tasks.length > 0
    this.queriesTbody.hidden = !tasks.length
    for (const singleConfig of tasks) {
      const entry: TaskEntry = { singleConfig }
      const row = make('li', 'single-query')
      const button = make('button', 'query-name-div', { type: 'button' })
      button.textContent = stripHTML(singleConfig.name)
      button.addEventListener('click', () => this._onQueryListClicked(entry, row))
      row.append(button)
      this.queriesTbody.append(row)
    }
  }

  _onQueryListClicked(entry: TaskEntry, row: HTMLElement): void {
    const state = SingleTask.getCleanCurrentAttrsTemplate()
    const task = new SingleTask(this.map, state)
    const config = reCreateObject(entry.singleConfig)
    Object.assign(state, { queryTr: entry, layerInfo: entry.layerInfo ?? null })
    this.currentSingleTask = task
    for (const other of this.queriesTbody.children)
      other.classList.toggle('kesto-state-active', other === row)
    // Show errors below their own query, so that the others can still be opened.
    row.append(this.statusNode)
    void this.load(
      (signal) =>
        entry.layerInfo ??
        task._getLayerInfoWithRelationships(config.url, signal).catch((error) => this.throwUserError(error)),
      (layerInfo) => {
        entry.layerInfo = state.layerInfo = layerInfo
        state.config = completeQuery(withLayerFieldNames(config, layerInfo.fields), layerInfo)
        state.askForValues = new FilterUtils().isAskForValues(state.config.filter)
        state.queryType = getQueryType(layerInfo)
        this._fromQueryListToQueryParams()
      },
      this.statusNode,
    )
  }

  // The parameters

  _fromQueryListToQueryParams(): void {
    const { config, layerInfo, askForValues } = this.currentSingleTask!.getCurrentAttrs()
    this.cbxUseSpatial.checked = this.cbxOperational.checked = false
    this.cbxUseMapExtent.checked = true
    this.updateAreaOptions()
    this.parameters.build(config!.url, layerInfo!, reCreateObject(config!.filter))
    this.parameters.domNode.hidden = !askForValues
    const name = stripHTML(config!.name)
    this.attached('taskName').textContent = this.attached('resultsName').textContent = name
    // Tables have no geometry.
    this.cbxUseSpatial.parentElement!.hidden = this.cbxOperational.parentElement!.hidden =
      layerInfo!.type === 'Table'
    this.show('queryParams')
  }

  private updateAreaOptions(): void {
    const isDrawn = this.cbxUseSpatial.checked && this.cbxDrawGraphic.checked
    this.attached('spatialNode').hidden = !this.cbxUseSpatial.checked
    this.drawBox.domNode.hidden = !isDrawn
    if (!isDrawn) this.drawBox.reset()
  }

  /** Null if the query isn't limited to an area; undefined if the user still has to draw one. */
  private get area(): Geometry | null | undefined {
    if (!this.cbxUseSpatial.checked) return null
    if (this.cbxUseMapExtent.checked) return this.map.extent
    return this.drawBox.drawLayer.graphics[0]?.geometry ?? undefined
  }

  _onBtnApplyClicked(): void {
    const state = this.currentSingleTask!.getCurrentAttrs()
    const { config, layerInfo, askForValues } = state
    const where = askForValues ? this.parameters.getFilterExpr() : config!.filter.expr || '1=1'
    if (!where) return
    const geometry = this.area
    if (geometry === undefined) {
      new Message({ text: this.nls.specifySpatialFilterMsg })
      return
    }
    // Each run gets its own state, so that late responses to an earlier one can't change it.
    const { query } = SingleTask.getCleanCurrentAttrsTemplate()
    Object.assign(query, { where, geometry, maxRecordCount: layerInfo!.maxRecordCount || 1000 })
    this.currentSingleTask = new SingleTask(this.map, { ...state, query })
    this.searchShape = this.drawBox.drawLayer.graphics[0]
    this.drawBox.reset()
    this.clearResults()
    this._createQueryResultLayer()
    this.show('queryResults')
    // A layer that stays on the map needs all results, even if the user doesn't scroll to the end of the list.
    const isKeptAsLayer = !this.tempResultLayer
    this.read((task, signal) =>
      isKeptAsLayer ? this.readForLayer(task, signal) : task.executeQueryForFirstTime(),
    )
  }

  /** Reads all results. If the list no longer waits for them, they are still added to the map. */
  private async readForLayer(task: SingleTask, listSignal: AbortSignal): Promise<QueryResult> {
    // The user may be trying again: cancel the previous attempt.
    this.layerRuns.get(task)?.abort()
    const run = new AbortController()
    this.layerRuns.set(task, run)
    const isDetached = () => listSignal.aborted && !run.signal.aborted
    try {
      const result = await task.executeQueryForAll(run.signal)
      if (isDetached() && result.features.length) this.addToLayer(result, task)
      return result
    } catch (error) {
      if (isDetached()) {
        console.error(error)
        const { name } = task.getCurrentAttrs().query.resultLayer!
        new Message({ title: name, text: this.nls.queryError })
      }
      throw error
    } finally {
      if (this.layerRuns.get(task) === run) this.layerRuns.delete(task)
    }
  }

  // The results

  /** Reads some results, and adds them to the list and the map. */
  private read(request: (task: SingleTask, signal: AbortSignal) => Promise<QueryResult> | null): void {
    const task = this.currentSingleTask!
    this.endObserver.disconnect()
    void this.load(
      (signal) => request(task, signal)?.catch((error) => this.throwUserError(error)) ?? null,
      (result) => {
        if (!this.resultsTbody.children.length) this.showCount(task.getCurrentAttrs().query)
        if (result?.features.length) this._addResultItems(result, task)
      },
      this.moreNode,
    )
  }

  /** Throws an error with a message for users. The service's own message goes to the console. */
  private throwUserError(error: unknown): never {
    const { code, httpCode } = error as { code?: unknown; httpCode?: unknown }
    const isRefused = [code, httpCode].some((value) => Number(value) === 403)
    throw new Error(this.nls[isRefused ? 'noPermissionsMsg' : 'queryError'], { cause: error })
  }

  private showCount({ allCount: count, isComplete }: TaskState['query']): void {
    const { resultCount, noResults } = this.nls
    const number = localizeNumber(count) ?? String(count)
    this.resultsNumberDiv.textContent = count ? resultCount.replace('${count}', () => number) : noResults
    this.resultsNumberDiv.append(showIncompleteNote(make('span'), isComplete))
  }

  _createQueryResultLayer(): void {
    const task = this.currentSingleTask!
    const { config, layerInfo, query, queryType } = task.getCurrentAttrs()
    const symbol = fromJson(config!.resultsSymbol)
    const renderer = symbol && new SimpleRenderer(symbol)
    if (this.cbxOperational.checked) {
      const name = this._getBestQueryName(stripHTML(config!.name))
      const outFields = task._getOutputFields()
      // Ordered pages also include the fields that they are sorted by.
      const sortEntries = (queryType === queryTypes.pages && config!.orderByFields) || []
      const loadedFields = [...outFields, ...sortEntries.map((entry) => readSortEntry(entry).name)]
      query.resultLayer = createResultLayer(layerInfo!, { name, outFields, loadedFields, renderer })
    } else {
      query.resultLayer = this.tempResultLayer = new GraphicsLayer()
      this.map.addLayer(this.tempResultLayer)
    }
    if (renderer) query.resultLayer.setRenderer(renderer)
  }

  /** A unique name for a layer of results that stays on the map. */
  _getBestQueryName(queryName: string): string {
    const { queryResult } = this.nls
    const base = queryName ? `${queryName} _${queryResult}` : queryResult
    const pendingLayers = [...this.layerRuns.keys()].map((task) => task.getCurrentAttrs().query.resultLayer)
    const layers = [...this.map.graphicsLayerIds.map((id) => this.map.getLayer(id)), ...pendingLayers]
    const names = new Set(layers.map((layer) => layer?.name))
    let name = base
    for (let number = 2; names.has(name); number++) name = `${base}_${number}`
    return name
  }

  _addResultItems(result: QueryResult, task: SingleTask): void {
    this.unlisted = this.unlisted.concat(this.addToLayer(result, task))
    this.listMore()
    const { graphics } = task.getCurrentAttrs().query.resultLayer!
    if (this.state === 'closed') return
    goTo(this.map, graphics, { expand: 1.2 }).catch((error) => {
      if (!this.map.destroyed) console.error(error)
    })
  }

  /** Adds results to the map, and returns a function for each that creates its list item. */
  private addToLayer({ features, ...related }: QueryResult, task: SingleTask): (() => ResultItem)[] {
    const { config, layerInfo, query } = task.getCurrentAttrs()
    const layer = query.resultLayer!
    if (layer !== this.tempResultLayer) this.map.addLayer(layer)
    const formats = formatsOf(features, layerInfo!)
    return features.map((feature) => {
      const describe = () => describeResult(feature, config!, { ...layerInfo!, formats }, related, this.nls)
      feature.setInfoTemplate(createResultPopup(this.map, describe))
      if (feature.geometry) layer.add(feature)
      return () => new ResultItem(feature, describe())
    })
  }

  /** Adds the next results to the list, but only as many as users can read at once. */
  private listMore(): void {
    const items = this.unlisted.splice(0, batchSize).map((makeItem) => makeItem().domNode)
    this.resultsTbody.append(...items)
    this.endObserver.disconnect()
    if (this.unlisted.length || this.currentSingleTask!.hasMore) this.endObserver.observe(this.moreNode)
  }

  private loadMore(): void {
    if (this.unlisted.length) this.listMore()
    else this.read((task) => task.executeQueryWhenScrollToBottom())
  }

  _onResultsTableClicked({ target }: MouseEvent): void {
    const element = target as HTMLElement
    const node = element.closest<HTMLElement>('.query-result-item')
    // Links and collapsible sections handle clicks themselves, and users who select text want to copy it.
    const isHandled = element.closest('a, summary') || (!element.closest('button') && String(getSelection()))
    if (node && !isHandled) this.select(controlOf(node) as ResultItem)
  }

  private select(item: ResultItem): void {
    this.selected?.setSelected(false)
    this.selected = item
    item.setSelected(true)
    void showResult(this.map, item.feature, () => item === this.selected && this.state !== 'closed')
  }

  private clearResults(): void {
    this.selected = null
    this.stopLoading(this.moreNode)
    this.endObserver.disconnect()
    this.unlisted = []
    this.resultsTbody.replaceChildren()
    this.resultsNumberDiv.textContent = ''
    this.dropTemporaryLayer()
  }

  private dropTemporaryLayer(): void {
    if (!this.tempResultLayer) return
    hidePopupOf(this.map, this.tempResultLayer)
    this.map.removeLayer(this.tempResultLayer)
    this.tempResultLayer = null
  }

  // The pages

  private show(page: Page): void {
    const previous = pages.findIndex((name) => !this.attached(name).hidden)
    const node = this.attached(page)
    if (node.hidden) node.classList.toggle('from-start', pages.indexOf(page) < previous)
    for (const name of pages) this.attached(name).hidden = name !== page
    this.attached('btnClearAll').hidden = !this.tempResultLayer
    node.querySelector<HTMLElement>('h3, .kesto-state-active > button')?.focus({ preventScroll: true })
  }
}
