import { abortable } from 'corvane/deferredUtils'
import type Extent from 'corvane/geometry/Extent'
import type Geometry from 'corvane/geometry/Geometry'
import { normalize } from 'corvane/geometry/normalizeUtils'
import type Graphic from 'corvane/graphic'
import { nullIfUnsupported } from 'corvane/io/ServiceError'
import { substitute } from 'corvane/lang'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import joinConditions from 'corvane/layers/features/joinConditions'
import queryGraphics from 'corvane/layers/features/queryGraphics'
import readPages from 'corvane/layers/features/readPages'
import { getFilterKey } from 'corvane/layers/features/shownFeatures'
import kindOf from 'corvane/layers/fieldKinds'
import whenLoaded from 'corvane/layers/whenLoaded'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import type CorvaneMap from 'corvane/map'
import QueryTask from 'corvane/tasks/QueryTask'
import Query from 'corvane/tasks/query'
import CSVUtils from 'kesto/CSVUtils'
import type { GridStore, RowId } from 'kesto/controls/Grid'
import MemoryStore from 'kesto/controls/grid/MemoryStore'
import Message from 'kesto/controls/Message'
import type { FilterObject } from 'kesto/filter/FilterObject'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import { localizeNumber } from 'kesto/utils/texts'
import { fieldsToRead } from 'rules/fields/getCodedValueName'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import { sanitizeHTML } from 'toolkit/html'
import make from 'toolkit/make'
import type { FieldRecord, LayerEntry, PopupInfo } from './AttributeTableConfig'
import RecordsTable, { type RecordsTableOptions } from './RecordsTable'
import SelectionHighlight from './SelectionHighlight'
import utils, { type PagedLayer } from './utils'

export interface FeatureTableOptions extends RecordsTableOptions {
  map: CorvaneMap
  layerInfo: LayerInfo
  configedInfo: LayerEntry
  matchingMap?: boolean
}

interface ReadResult {
  store: GridStore
  count: number
  isSortable: boolean
  /** The selected records that the result still contains. */
  selected: RowId[]
  /** The number of records without the user's filter. */
  total?: number | null
  /** False if the service has more records than it returned. */
  isComplete?: boolean
  /** The features, if they can't be requested again by ID. */
  loadedFeatures?: Graphic[]
}

/** If locating a record on the map takes longer than this many milliseconds, a loading indicator appears. */
const loadingDelay = 400
/** Milliseconds to wait after a change on the map before the records are read again. */
const refreshDelay = 500

/**
 * The records of one of the map's layers or tables. They match what the map shows, and selected ones are marked there.
 */
export default class FeatureTable extends RecordsTable {
  map: CorvaneMap
  layerInfo: LayerInfo
  configedInfo: LayerEntry
  /** Whether only records within the map's extent are shown. */
  matchingMap: boolean
  layer: PagedLayer | null = null
  _defaultBatchCount = 100
  _batchCount = this._defaultBatchCount
  #filter: FilterObject | null = null
  /** The area that the last read was limited to. */
  #area: Geometry | null = null
  #highlight: SelectionHighlight
  #controller?: AbortController
  /** The value of `condition` at the last read. */
  #condition = ''
  /** Whether records have changed since the last read, or may have. */
  #isStale = false
  #changeListeners: Handle | null = null
  #refreshTimer = 0
  #total: number | null = null
  #loadedFeatures?: Graphic[]
  #message?: Message

  constructor(options: FeatureTableOptions) {
    super(options)
    this.map = options.map
    this.layerInfo = options.layerInfo
    this.configedInfo = options.configedInfo
    this.matchingMap = !!options.matchingMap
    this.#highlight = this.own(new SelectionHighlight(this.map, () => this.clearSelection()))
    this.own({ remove: () => this.#controller?.abort() })
    this.own({ remove: () => this.#changeListeners?.remove() })
  }

  protected get title(): string {
    return this.configedInfo.name
  }

  get graphicsLayer() {
    return this.#highlight.layer
  }

  // Reading

  startQuery(): Promise<void> {
    const mayHaveMoved = this.#isStale
    return this.read(
      async (signal) => {
        const layer = await this.readLayer()
        signal.throwIfAborted()
        this.layer = layer
        this.#watchChanges(layer)
        const { extent } = this
        this.#area = extent && normalize(extent)
        return this.isSupportQueryToServer() ? this.readFromService(signal) : this.readFromMemory()
      },
      (found) => {
        this.queryExecute(found)
        if (mayHaveMoved) void this.markSelected()
      },
    )
  }

  /** The extent that limits the records, if the user has turned that on. */
  private get extent(): Extent | null {
    return this.matchingMap && !this.layerInfo.isTable ? this.map.extent : null
  }

  /** The layer's filters and the extent, as text for comparison. */
  private get condition(): string {
    return `${getFilterKey(this.layer!)} ${JSON.stringify(this.extent?.toJson())}`
  }

  /** Reads the records again when the map shows different ones, no matter which tool has filtered the layer. */
  #watchChanges(layer: PagedLayer): void {
    this.#condition = this.condition
    this.#isStale = false
    const refreshSoon = () => {
      clearTimeout(this.#refreshTimer)
      if (this.isOutdated && this.actived)
        this.#refreshTimer = window.setTimeout(() => void this.#reload(), refreshDelay)
    }
    const markStale = () => {
      this.#isStale = true
    }
    this.#changeListeners ??= handles(
      layer.on('definition-change', refreshSoon),
      layer.on('edits-complete', markStale),
      layer.on('edits-complete', refreshSoon),
      // Some layers refresh every few seconds, which shouldn't disturb users who are reading the table.
      layer.on('refresh', markStale),
      this.map.on('time-extent-change', refreshSoon),
      this.map.on('extent-change', refreshSoon),
      { remove: () => clearTimeout(this.#refreshTimer) },
    )
  }

  /** Reads the records again. If only the selected ones were shown, that doesn't change. */
  async #reload(): Promise<void> {
    const { showSelected } = this
    await this.startQuery()
    if (showSelected) this.showSelectedRecords()
  }

  get isOutdated(): boolean {
    return !!this.layer && (this.#isStale || this.condition !== this.#condition)
  }

  /** Loads the layer. Image services support queries, so they are treated like feature layers. */
  private async readLayer(): Promise<PagedLayer> {
    const layer = (await this.layerInfo.getLayerObject()) as FeatureLayer | null
    if (!layer) throw new Error()
    return layer.kind === 'image' ? whenLoaded(new FeatureLayer(layer.url!)) : layer
  }

  isSupportQueryToServer(): boolean {
    return !!this.layer?.hasService
  }

  isSupportQueryOnClient(): boolean {
    return !!this.layer && !this.isSupportQueryToServer()
  }

  /** The field that identifies the rows. In live data, a vehicle has many observations, so this is the track ID. */
  private get key(): string {
    const { timeInfo, kind, objectIdField } = this.layer!
    return (kind === 'stream' && timeInfo?.trackIdField) || objectIdField
  }

  private async readFromMemory(): Promise<ReadResult> {
    const layer = this.layer!
    const query = { where: this._getLayerFilterExpression(), geometry: this.#area, timeExtent: layer._time }
    return this.createMemoryResult(await queryGraphics(layer._localFeatures, query, layer))
  }

  private createMemoryResult(features: Graphic[]): ReadResult {
    const rows = features.map(({ attributes }) => ({ ...attributes }))
    const store = utils.generateMemoryStore(rows, this.key)
    const selected = this.selectionRows.filter((id) => store.get(id))
    return { store, count: rows.length, isSortable: true, selected }
  }

  /** Reads all records at once if the service allows that, otherwise page by page. */
  private async readFromService(signal: AbortSignal): Promise<ReadResult> {
    const layer = this.layer!
    const task = new QueryTask(layer.url!)
    const where = this._getLayerFilterExpression()
    const baseQuery = { geometry: this.#area, timeExtent: layer._time, returnGeometry: false }
    const query = new Query({ ...baseQuery, where })
    const unfiltered = new Query({ ...baseQuery, where: this.#layerExpression })
    const [count, total] = await Promise.all([
      nullIfUnsupported(() => abortable(task.executeForCount(query), signal)),
      this.isFiltered ? abortable(task.executeForCount(unfiltered), signal).catch(() => null) : null,
    ])
    // Some services can't count their records, or don't reveal the ID field.
    if (count === null || !layer._idField) return { ...(await this.readAllPages(query, signal)), total }
    const limit = layer.maxRecordCount || 1000
    this._batchCount = Math.min(limit, this._defaultBatchCount)
    if (count < limit) {
      const names = this._getOutFieldsFromLayerInfos(layer.objectIdField).map(({ name }) => name)
      const fullQuery = new Query({ ...query, outFields: names.length ? fieldsToRead(names, layer) : ['*'] })
      const { features, exceededTransferLimit } = await abortable(task.execute(fullQuery), signal)
      // Some services return fewer records than their stated limit.
      if (features.length >= count && !exceededTransferLimit)
        return { ...this.createMemoryResult(features), total }
    }
    const { supportsPagination, supportsOrderBy } = layer.advancedQueryCapabilities
    const order = `${layer.objectIdField} ASC`
    const sortedQuery = { ...query, orderByFields: [order] }
    layer._objectIds = supportsPagination
      ? null
      : await nullIfUnsupported(() => abortable(task.executeForIds(new Query(sortedQuery)), signal))
    if (!supportsPagination && !layer._objectIds)
      return { ...(await this.readAllPages(query, signal)), total }
    const store = utils.generateCacheStore(layer, count, this._batchCount, where, this.#area)
    const selected = await this.findRemainingIds(task, query, signal)
    return { store, count, isSortable: !!supportsOrderBy && !!supportsPagination, selected, total }
  }

  private async readAllPages(query: Query, signal: AbortSignal): Promise<ReadResult> {
    const outSpatialReference = this.map.spatialReference
    const fullQuery = { ...query, outFields: ['*'], returnGeometry: true, outSpatialReference }
    const loadedFeatures: Graphic[] = []
    const pages = readPages(this.layer!.url!, fullQuery, { signal })
    for await (const { features } of pages) for (const feature of features) loadedFeatures.push(feature)
    return { ...this.createMemoryResult(loadedFeatures), isComplete: pages.isComplete, loadedFeatures }
  }

  private async findRemainingIds(task: QueryTask, query: Query, signal: AbortSignal): Promise<RowId[]> {
    const { selectionRows: objectIds } = this
    if (!objectIds.length) return []
    const request = abortable(task.executeForIds(new Query({ ...query, objectIds })), signal)
    return request.catch(() => objectIds)
  }

  protected override countText(count: number): string {
    const total = this.#total
    if (total === null) return super.countText(count)
    const numbers = { count: localizeNumber(count), total: localizeNumber(total) }
    return `\u00a0${substitute(numbers, String(this.nls['filtered']))}\u00a0`
  }

  private queryExecute({
    store,
    count,
    isSortable,
    selected,
    total = null,
    isComplete,
    loadedFeatures,
  }: ReadResult): void {
    const layer = this.layer!
    this.#loadedFeatures = loadedFeatures
    this.#total = total
    const fields = this._processExecuteFields(
      layer.fields,
      this._getOutFieldsFromLayerInfos(layer.objectIdField),
    )
    const popupInfo = this.layerInfo.getPopupInfo() as PopupInfo | null
    const columns = utils.generateColumnsFromFields(
      popupInfo,
      fields,
      layer.typeIdField,
      layer.types,
      isSortable,
    )
    const hasLostRows = selected.length < this.selectionRows.length
    this.selectionRows = selected
    this.createTable(Object.values(columns), store, count, isSortable, isComplete)
    if (total !== null) this.selectedRowsLabel.before(this.createShowAllButton())
    if (hasLostRows) void this.markSelected()
    this.emit('data-loaded', {})
  }

  private createShowAllButton(): HTMLButtonElement {
    const clearFilter = () => {
      this.setFilterObj(null)
      void this.startQuery()
    }
    const textContent = String(this.nls['showAllRecords'])
    return make('button', 'end-filter', { type: 'button', textContent, onclick: clearFilter })
  }

  // Fields and conditions

  /** The visible configured fields, or the layer's own if none are configured. Always includes the ID field. */
  _getOutFieldsFromLayerInfos(objectIdField: string): FieldRecord[] {
    const { fields = [] } = this.layer ?? {}
    const configured = withLayerFieldNames(this.configedInfo.layer, fields).fields ?? []
    const includesField = (records: FieldRecord[], { name }: FieldRecord) =>
      records.some((other) => other.name === name)
    // The service would reject a query for a field that no longer exists.
    const existing = configured.filter((record) => includesField(fields, record))
    const isAnyShown = existing.some(({ show }) => show !== false)
    // If the layer has lost all visible fields, show those that the author hasn't hidden.
    const lostAllVisible = !isAnyShown && existing.length < configured.length
    const records: FieldRecord[] =
      lostAllVisible || !configured.length
        ? fields.filter((field) => !includesField(existing, field))
        : existing
    const idField = records.find(({ name }) => name === objectIdField) ?? { name: objectIdField, show: false }
    const all = records.includes(idField) || !objectIdField ? records : [...records, idField]
    return all
      .filter((record) => record.show !== false || record === idField)
      .map((record) => (record === idField ? { ...record, _pk: true } : { ...record }))
  }

  /** Completes configured fields with the layer's description of them, and drops those that the layer doesn't have. */
  _processExecuteFields(layerFields: FieldRecord[], records: FieldRecord[]): FieldRecord[] {
    return records.flatMap((record) => {
      const field = layerFields.find(({ name }) => name === record.name)
      if (!field || kindOf(field.type) === 'data') return []
      const { type, domain } = field
      return { ...record, alias: record.alias || field.alias, type, domain }
    })
  }

  /** The layer's filter combined with the user's. */
  _getLayerFilterExpression(): string {
    return joinConditions(this.#layerExpression, this.#filter?.expr) ?? '1=1'
  }

  get #layerExpression(): string | null {
    const { layer, layerInfo } = this
    // Layers that aren't on the map itself haven't adopted the filter of the web map.
    const isOnMap = layer === layerInfo.layerObject && !layerInfo.isTable
    return layer?.getDefinitionExpression?.() || (isOnMap ? null : layerInfo.getFilterOfWebmap())
  }

  /** Whether the user has set a filter. */
  get isFiltered(): boolean {
    return !!joinConditions(this.#filter?.expr)
  }

  /** Whether the table lacks records of its layer because of a filter, the extent, or the time. */
  get isPartial(): boolean {
    return this.isFiltered || !!(this.#area || this.layer?._addedFilterExpression || this.layer?._time)
  }

  async getLayerDefinition(): Promise<{ fields?: FieldRecord[]; [key: string]: unknown }> {
    this.layer ??= await this.readLayer()
    return JSON.parse(this.layer._json)
  }

  /** Only the visible fields, so that a filter can't reveal the values of hidden ones. */
  getFilterableFields(): FieldRecord[] {
    const { fields = [], objectIdField = '' } = this.layer ?? {}
    const visible = this._getOutFieldsFromLayerInfos(objectIdField).filter(({ show }) => show !== false)
    return this._processExecuteFields(fields, visible)
  }

  getFilterObj(): FilterObject | null {
    return this.#filter
  }

  setFilterObj(filter: FilterObject | null): void {
    this.#filter = filter
  }

  // Selected records on the map

  protected override onRowClick(ids: RowId[]): void {
    this.#highlight.closePopup()
    this.select(ids)
    void this.markSelected()
    this.emit('row-click', { table: this, selectedIds: [...ids] })
  }

  /** Marks the selected records on the map, page by page as their geometries arrive. */
  private async markSelected(): Promise<void> {
    if (!this.selectionRows.length || this.layerInfo.isTable) {
      this.#abortPrevious()
      this.#highlight.clear()
      return
    }
    let isFirst = true
    await this.readSelected([this.layer!.objectIdField], (features) => {
      if (isFirst) this.selectFeatures('rowclick', features)
      else this.#highlight.mark(features, true)
      isFirst = false
    })
  }

  #abortPrevious(): AbortSignal {
    this.#controller?.abort()
    this.#controller = new AbortController()
    return this.#controller.signal
  }

  /**
   * Reads the selected records with their geometries, and cancels an earlier read. Returns whether all of them arrived.
   */
  private async readSelected(
    outFields: string[],
    handleFeatures: (features: Graphic[]) => void,
  ): Promise<boolean> {
    const signal = this.#abortPrevious()
    const objectIds = this.selectionRows
    const outSpatialReference = this.map.spatialReference
    const query = { objectIds, outFields, outSpatialReference, returnGeometry: true }
    try {
      const loaded = this.isSupportQueryOnClient() ? this.layer!._localFeatures : this.#loadedFeatures
      if (loaded) {
        const selectedIds = new Set(objectIds)
        handleFeatures(loaded.filter(({ attributes }) => selectedIds.has(attributes[this.key] as RowId)))
        return true
      }
      for await (const { features } of readPages(this.layer!.url!, query, { signal })) {
        if (signal.aborted) return false
        handleFeatures(features)
      }
      return true
    } catch (error) {
      if (!signal.aborted) {
        console.error(error)
        this.showMissingMessage()
      }
      return false
    }
  }

  /** "rowclick" and "selectall" mark the features on the map, and "zoom" zooms to them. */
  selectFeatures(mode: 'rowclick' | 'selectall' | 'zoom', features: Graphic[]): void {
    if (!features.length) this.showMissingMessage()
    else if (mode !== 'zoom') this.#highlight.mark(features)
    else {
      const template = this.layerInfo.getInfoTemplate()
      this.#highlight.zoomTo(features, this.layer!, template).catch((error) => console.error(error))
    }
  }

  private showMissingMessage(): void {
    if (this.#message?.domNode?.isConnected) return
    this.#message = new Message({ message: sanitizeHTML(this.nls['dataNotAvailable']) })
  }

  override async zoomTo(): Promise<void> {
    if (!this.selectionRows.length || !this.layerInfo.isShowInMap()) return
    const found: Graphic[] = []
    const loadingTimer = setTimeout(() => this.showRefreshing(true), loadingDelay)
    const hasLoaded = await this.readSelected(['*'], (features) => void found.push(...features))
    clearTimeout(loadingTimer)
    this.showRefreshing(false)
    if (!hasLoaded || !this.actived || this.destroyed) return
    this.selectFeatures('selectall', found)
    this.selectFeatures('zoom', found)
  }

  override clearSelection(resetQuery = false): void {
    this.#highlight.closePopup()
    this.#abortPrevious()
    this.#highlight.clear()
    super.clearSelection(resetQuery)
  }

  showGraphic(): void {
    this.graphicsLayer.show()
  }

  hideGraphic(): void {
    this.graphicsLayer.hide()
  }

  // Export

  /** Exports the selected records, or all records in the table, with its sort order and visible columns. */
  override exportToCSV(fileName?: string): Promise<void> | undefined {
    const { layer, grid } = this
    if (!layer || !grid || !this.tableCreated) return undefined
    const { order, store } = grid
    const name = fileName || this.configedInfo.name
    const options = {
      fromClient: false,
      formatNumber: false,
      formatDate: true,
      formatCodedValue: true,
      outFields: this.getVisibleFields(layer.fields),
      popupInfo: this.layerInfo.getPopupInfo() as PopupInfo | null,
    }
    const exportRecords = (moreOptions: object) =>
      CSVUtils.exportCSVFromFeatureLayer(name, layer, { ...options, ...moreOptions })
    const { selectionRows: ids } = this
    // Until the records for a new filter or extent have loaded, the store still contains the previous ones.
    const isCurrent = this._requestStatus === 'fulfilled' || !this.isSupportQueryToServer()
    if (store instanceof MemoryStore && isCurrent) {
      const datas = store.rowsOf(ids.length ? ids : undefined, order ? [order] : [])
      return datas.length ? exportRecords({ datas }) : CSVUtils.exportCSV(name, [], options.outFields)
    }
    const { objectIdField } = layer
    const orderByFields = order
      ? [`${order.attribute} ${order.descending ? 'DESC' : 'ASC'}`, `${objectIdField} ASC`]
      : null
    return exportRecords({
      filterExpression: this._getLayerFilterExpression(),
      query: { orderByFields, ...(ids.length ? { objectIds: ids } : { geometry: this.#area }) },
    })
  }
}
