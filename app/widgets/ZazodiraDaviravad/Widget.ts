import OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import type DashboardResult from 'corvane/tasks/vettra/DashboardResult'
import DashboardTask from 'corvane/tasks/vettra/DashboardTask'
import ReviewerFilters from 'corvane/tasks/vettra/ReviewerFilters'
import ReviewerResultsTask from 'corvane/tasks/vettra/ReviewerResultsTask'
import type ReviewerSession from 'corvane/tasks/vettra/ReviewerSession'
import BaseWidget from 'kesto/BaseWidget'
import Chart from 'kesto/controls/Chart'
import TabContainer from 'kesto/controls/TabContainer'
import showFailure from 'kesto/utils/showFailure'
import make from 'toolkit/make'
import AreaChoice from './AreaChoice'
import defaults from './config.json'
import countPhases from './countPhases'
import DashboardCharts from './DashboardCharts'
import type DashboardConfig from './DashboardConfig'
import type { DashboardFieldInfo } from './DashboardConfig'
import loadCountedFields from './loadCountedFields'
import type texts from './nls/strings.json'
import ResultLayers from './ResultLayers'
import ReviewerMapHelper, { type DrawingOptions } from './ReviewerMapHelper'

/** What the map shows for a field and a session, regardless of the selected area. */
interface MapResult {
  options: DrawingOptions
  where: string
}

interface CountResult {
  /** The counts in the selected area. */
  result: DashboardResult
  mapResult: MapResult
}

/** Shows charts of the reports about errors in the data, and the reports themselves on the map in the same colors. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'vqs-widget-dashboard'
  static override defaults = defaults

  declare config: DashboardConfig
  /** Null if no review service is configured. */
  tabContainer: TabContainer | null = null
  dashboardTask!: DashboardTask
  reviewerResultsTask!: ReviewerResultsTask
  reviewerHelper!: ReviewerMapHelper
  charts!: DashboardCharts
  areaChoice!: AreaChoice
  sessionNameSelect = this.attached<HTMLSelectElement>('sessionNameSelect')
  #layers!: ResultLayers
  #areasLayer: OrluneDynamicMapServiceLayer | null = null
  /** The selected field, and its name for users. */
  #field = { name: '', alias: '' }
  /** Null after the user has selected another field or session. */
  #mapResult: MapResult | null = null

  override postCreate(): void {
    super.postCreate()
    const { config, nls, map } = this
    const { vqsSOEURL: url } = config
    this.dashboardTask = new DashboardTask(url ?? '')
    const mapServiceUrl = this.dashboardTask.getReviewerMapServerUrl()
    if (!url || !mapServiceUrl) {
      this.domNode.replaceChildren(make('p', '', { textContent: nls.noService }))
      return
    }
    this.reviewerResultsTask = new ReviewerResultsTask(url)
    this.reviewerHelper = new ReviewerMapHelper(mapServiceUrl)
    this.#layers = new ResultLayers(map, mapServiceUrl, (isIncomplete) =>
      showFailure(this.attached('mapNote'), isIncomplete ? nls.incompleteMap : ''),
    )
    const pageSize = Math.max(
      1,
      Math.trunc(Number(config.numberChartSections)) || defaults.numberChartSections,
    )
    this.charts = this.own(new DashboardCharts(pageSize, nls, this.attached('chartsNode')))
    this.areaChoice = this.own(new AreaChoice(map, config, nls, this.attached('spatialFilterList')))
    this.areaChoice.on('change', () => this.#count())
    this.listen(this.sessionNameSelect, 'change', () => this.#resetAndCount())
    this.#listFields(config.dashboardFieldNames)
    const tabs = [
      { title: nls.dashboardTab, content: this.attached('resultsTabNode') },
      { title: nls.filtersTab, content: this.attached('selectTabNode') },
    ]
    this.tabContainer = this.own(new TabContainer({ tabs }, this.attached('content')))
    this.own({ remove: () => this.#removeLayers() })
    Chart.prepare()
    this.#listSessions()
  }

  override startup(): void {
    super.startup()
    this.tabContainer?.startup()
  }

  override onOpen(): void {
    if (!this.tabContainer) return
    this.areaChoice.reset()
    this.sessionNameSelect.value = 'All'
    this.#showAreas()
    this.#resetAndCount()
  }

  override onClose(): void {
    if (!this.tabContainer) return
    this.stopLoading(this.attached('resultsSection'))
    this.areaChoice.reset()
    this.charts.clear()
    this.#removeLayers()
  }

  override resize(): void {
    this.charts?.resize()
  }

  #removeLayers(): void {
    this.#layers.remove()
    if (this.#areasLayer) this.map.removeLayer(this.#areasLayer)
    this.#areasLayer = null
  }

  // Options

  #listSessions(): void {
    const loadSessions = async () => (await this.dashboardTask.getReviewerSessions()).reviewerSessions
    const show = (sessions: ReviewerSession[]) =>
      this.sessionNameSelect.append(
        ...sessions.map((session) => new Option(session.toString(), String(session.sessionId))),
      )
    void this.load(loadSessions, show, this.attached('sessionsNode'))
  }

  #listFields(infos: DashboardFieldInfo[] = []): void {
    const fields = infos.filter(({ isVisible }) => isVisible)
    const first = fields.find(({ isDefault }) => isDefault) ?? fields[0]
    for (const field of fields) {
      const { dashboardFieldName: name, alias } = field
      const input = make('input', 'radioButtonLabel', {
        type: 'radio',
        name: `${this.id}_fieldNames`,
        value: name,
      })
      input.id = `${name}Radio`
      input.checked = field === first
      const label = make('label', '', { id: name })
      label.append(input, alias || name)
      const item = make('li')
      item.append(label)
      this.attached('filterList').append(item)
      this.listen(input, 'change', () => {
        this.#field = { name, alias: alias || name }
        this.#resetAndCount()
      })
    }
    if (first)
      this.#field = { name: first.dashboardFieldName, alias: first.alias || first.dashboardFieldName }
  }

  /** Shows the layer from which users select areas. */
  #showAreas(): void {
    const { selectMapUrl, selectUrl = '', includeGeographicFilter } = this.config
    if (!selectMapUrl || includeGeographicFilter === 'false' || this.#areasLayer) return
    const layer = new OrluneDynamicMapServiceLayer(selectMapUrl)
    const sublayerId = Number(/\/(\d+)$/.exec(selectUrl)?.[1] ?? -1)
    layer.setVisibleLayers([sublayerId])
    // Without a title, layer lists would show the layer's ID.
    layer.on('load', () => {
      layer.title = layer.layerInfos.find(({ id }) => id === sublayerId)?.name ?? ''
    })
    this.#areasLayer = layer
    this.map.addLayer(layer)
  }

  // Counting

  /** Call this after the field or session has changed, because that also changes the map. */
  #resetAndCount(): void {
    this.#mapResult = null
    this.#count()
  }

  #count(): void {
    const resultsNode = this.attached('resultsSection')
    this.tabContainer!.selectTab(this.nls.dashboardTab)
    if (this.#field.name)
      void this.load(
        (signal) => this.#loadCounts(signal),
        (counted) => this.#showResults(counted),
        resultsNode,
      )
    // If no fields are configured, use those that the settings page would list.
    else
      void this.load(
        () => loadCountedFields(this.config.vqsSOEURL!),
        (fields) => {
          this.#listFields(fields)
          this.#count()
        },
        resultsNode,
      )
  }

  async #loadCounts(signal: AbortSignal): Promise<CountResult> {
    const area = await this.areaChoice.getArea(signal)
    signal.throwIfAborted()
    const filters = this.#createSessionFilters()
    filters.addSpatialFilter(area)
    const result = area ? await this.#countBy(filters) : null
    const { colorMap } = this.#mapResult?.options ?? {}
    // New values don't have a color yet.
    const hasAllColors = result?.fieldValues.every((value) => colorMap?.has(String(value)))
    if (result && this.#mapResult && hasAllColors) return { result, mapResult: this.#mapResult }
    signal.throwIfAborted()
    const sessionFilters = this.#createSessionFilters()
    const sessionResult = await this.#countBy(sessionFilters)
    signal.throwIfAborted()
    const [options, { whereClause }] = await Promise.all([
      this.reviewerHelper.getLayerDrawingOptions(sessionResult),
      sessionFilters.getCount()
        ? this.reviewerResultsTask.getLayerDefinition(sessionFilters)
        : { whereClause: '' },
    ])
    return { result: result ?? sessionResult, mapResult: { options, where: whereClause } }
  }

  #showResults({ result, mapResult }: CountResult): void {
    const { charts, nls } = this
    if (mapResult !== this.#mapResult) this.#layers.show(mapResult.options.renderers, mapResult.where)
    this.#mapResult = mapResult
    if (!result.fieldValues.length) charts.clear(nls.noResults)
    else charts.show({ result, alias: this.#field.alias, colorMap: mapResult.options.colorMap })
  }

  async #countBy(filters: ReviewerFilters): Promise<DashboardResult> {
    const { name } = this.#field
    const isPhase = name.toLowerCase() === 'lifecyclephase'
    const { dashboardResult } = await this.dashboardTask.getDashboardResults(
      isPhase ? 'lifecyclestatus' : name,
      filters.getCount() ? filters : null,
    )
    return isPhase ? countPhases(dashboardResult) : dashboardResult
  }

  #createSessionFilters(): ReviewerFilters {
    const filters = new ReviewerFilters()
    const { value } = this.sessionNameSelect
    if (value !== 'All') filters.addAttributeFilter('SESSIONID', Number.parseInt(value, 10))
    return filters
  }
}
