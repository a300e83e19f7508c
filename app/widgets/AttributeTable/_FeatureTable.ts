import { abortable } from 'corvane/deferredUtils'
import type Extent from 'corvane/geometry/Extent'
import type Geometry from 'corvane/geometry/Geometry'
import { normalize } from 'corvane/geometry/normalizeUtils'
import type Graphic from 'corvane/graphic'
import { ifAble } from 'corvane/io/ServiceError'
import { substitute } from 'corvane/lang'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import findInPage from 'corvane/layers/features/findInPage'
import joinConditions from 'corvane/layers/features/joinConditions'
import readPages from 'corvane/layers/features/readPages'
import { conditionOf } from 'corvane/layers/features/shownFeatures'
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
import { fieldsToRead } from 'rules/fields/codeName'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import { sanitizeHTML } from 'toolkit/html'
import make from 'toolkit/make'
import type { FieldRecord, LayerEntry, PopupInfo } from './AttributeTableConfig'
import PlacesOnMap from './PlacesOnMap'
import RecordsTable, { type RecordsTableOptions } from './RecordsTable'
import utils, { type PagedLayer } from './utils'

export interface FeatureTableOptions extends RecordsTableOptions {
  map: CorvaneMap
  layerInfo: LayerInfo
  configedInfo: LayerEntry
  matchingMap?: boolean
}

/** The result of a read. */
interface Found {
  store: GridStore
  count: number
  isSortable: boolean
  /** The selected records that the result still contains. */
  selected: RowId[]
  /** The number of records without the user's filter. */
  total?: number | null
  /** False if the service has more records than it returned. */
  isWhole?: boolean
  /** The features, if they can't be requested again by ID. */
  held?: Graphic[]
}

/** If locating a record on the map takes longer than this many milliseconds, a loading indicator appears. */
const patience = 400
/** Milliseconds to wait after a change on the map before the records are read again. */
const rest = 500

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
  #places: PlacesOnMap
  #asking?: AbortController
  /** The value of `condition` at the last read. */
  #condition = ''
  /** Whether records have changed since the last read, or may have. */
  #isStale = false
  #following: Handle | null = null
  #timer = 0
  #total: number | null = null
  #held?: Graphic[]
  #message?: Message

  constructor(options: FeatureTableOptions) {
    super(options)
    this.map = options.map
    this.layerInfo = options.layerInfo
    this.configedInfo = options.configedInfo
    this.matchingMap = !!options.matchingMap
    this.#places = this.own(new PlacesOnMap(this.map, () => this.clearSelection()))
    this.own({ remove: () => this.#asking?.abort() })
    this.own({ remove: () => this.#following?.remove() })
  }

  protected get title(): string {
    return this.configedInfo.name
  }

  get graphicsLayer() {
    return this.#places.layer
  }

  // Reading

  startQuery(): Promise<void> {
    return this.read(
      async (signal) => {
        const layer = await this.readLayer()
        signal.throwIfAborted()
        this.layer = layer
        this.#follow(layer)
        const { extent } = this
        this.#area = extent && normalize(extent)
        return this.isSupportQueryToServer() ? this.readFromService(signal) : this.readFromPage()
      },
      (found) => this.queryExecute(found),
    )
  }

  /** The extent that limits the records, if the user has turned that on. */
  private get extent(): Extent | null {
    return this.matchingMap && !this.layerInfo.isTable ? this.map.extent : null
  }

  /** The layer's filters and the extent, as text for comparison. */
  private get condition(): string {
    return `${conditionOf(this.layer!)} ${JSON.stringify(this.extent?.toJson())}`
  }

  /** Reads the records again when the map shows different ones, no matter which tool has filtered the layer. */
  #follow(layer: PagedLayer): void {
    this.#condition = this.condition
    this.#isStale = false
    const renew = () => {
      clearTimeout(this.#timer)
      if (this.isOutdated && this.actived) this.#timer = window.setTimeout(() => void this.#renew(), rest)
    }
    const age = () => {
      this.#isStale = true
    }
    this.#following ??= handles(
      layer.on('definition-change', renew),
      layer.on('edits-complete', age),
      layer.on('edits-complete', renew),
      // Some layers refresh every few seconds, which shouldn't disturb users who are reading the table.
      layer.on('refresh', age),
      this.map.on('time-extent-change', renew),
      this.map.on('extent-change', renew),
      { remove: () => clearTimeout(this.#timer) },
    )
  }

  /** Reads the records again. If only the selected ones were shown, that doesn't change. */
  async #renew(): Promise<void> {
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
    return !!this.layer?.isServed
  }

  isSupportQueryOnClient(): boolean {
    return !!this.layer && !this.isSupportQueryToServer()
  }

  /** The field that identifies the rows. In live data, a vehicle has many observations, so this is the track ID. */
  private get key(): string {
    const { timeInfo, kind, objectIdField } = this.layer!
    return (kind === 'stream' && timeInfo?.trackIdField) || objectIdField
  }

  private async readFromPage(): Promise<Found> {
    const layer = this.layer!
    const query = { where: this._getLayerFilterExpression(), geometry: this.#area, timeExtent: layer._time }
    return this.inMemory(await findInPage(layer._held, query, layer))
  }

  private inMemory(features: Graphic[]): Found {
    const rows = features.map(({ attributes }) => ({ ...attributes }))
    const store = utils.generateMemoryStore(rows, this.key)
    const selected = this.selectionRows.filter((id) => store.get(id))
    return { store, count: rows.length, isSortable: true, selected }
  }

  /** Reads all records at once if the service allows that, otherwise page by page. */
  private async readFromService(signal: AbortSignal): Promise<Found> {
    const layer = this.layer!
    const task = new QueryTask(layer.url!)
    const where = this._getLayerFilterExpression()
    const there = { geometry: this.#area, timeExtent: layer._time, returnGeometry: false }
    const query = new Query({ ...there, where })
    const unfiltered = new Query({ ...there, where: this.#ownExpression })
    const [count, total] = await Promise.all([
      ifAble(() => abortable(task.executeForCount(query), signal)),
      this.isFiltered ? abortable(task.executeForCount(unfiltered), signal).catch(() => null) : null,
    ])
    // Some services can't count their records, or don't reveal the ID field.
    if (count === null || !layer._ownKey) return { ...(await this.readWhole(query, signal)), total }
    const limit = layer.maxRecordCount || 1000
    this._batchCount = Math.min(limit, this._defaultBatchCount)
    if (count < limit) {
      const names = this._getOutFieldsFromLayerInfos(layer.objectIdField).map(({ name }) => name)
      const all = new Query({ ...query, outFields: names.length ? fieldsToRead(names, layer) : ['*'] })
      const { features, exceededTransferLimit } = await abortable(task.execute(all), signal)
      // Some services return fewer records than their stated limit.
      if (features.length >= count && !exceededTransferLimit) return { ...this.inMemory(features), total }
    }
    const { supportsPagination, supportsOrderBy } = layer.advancedQueryCapabilities
    const order = `${layer.objectIdField} ASC`
    const listed = { ...query, orderByFields: [order] }
    layer._objectIds = supportsPagination
      ? null
      : await ifAble(() => abortable(task.executeForIds(new Query(listed)), signal))
    if (!supportsPagination && !layer._objectIds) return { ...(await this.readWhole(query, signal)), total }
    const store = utils.generateCacheStore(layer, count, this._batchCount, where, this.#area)
    const selected = await this.stillThere(task, query, signal)
    return { store, count, isSortable: !!supportsOrderBy && !!supportsPagination, selected, total }
  }

  private async readWhole(query: Query, signal: AbortSignal): Promise<Found> {
    const outSpatialReference = this.map.spatialReference
    const whole = { ...query, outFields: ['*'], returnGeometry: true, outSpatialReference }
    const held: Graphic[] = []
    const pages = readPages(this.layer!.url!, whole, { signal })
    for await (const { features } of pages) for (const feature of features) held.push(feature)
    return { ...this.inMemory(held), isWhole: pages.isWhole, held }
  }

  private async stillThere(task: QueryTask, query: Query, signal: AbortSignal): Promise<RowId[]> {
    const { selectionRows: objectIds } = this
    if (!objectIds.length) return []
    const asked = abortable(task.executeForIds(new Query({ ...query, objectIds })), signal)
    return asked.catch(() => objectIds)
  }

  protected override countText(count: number): string {
    const total = this.#total
    if (total === null) return super.countText(count)
    const numbers = { count: localizeNumber(count), total: localizeNumber(total) }
    return `\u00a0${substitute(numbers, String(this.nls['filtered']))}\u00a0`
  }

  private queryExecute({ store, count, isSortable, selected, total = null, isWhole, held }: Found): void {
    const layer = this.layer!
    this.#held = held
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
    const isLess = selected.length < this.selectionRows.length
    this.selectionRows = selected
    this.createTable(Object.values(columns), store, count, isSortable, isWhole)
    if (total !== null) this.selectedRowsLabel.before(this.makeFilterEnd())
    if (isLess) void this.markPlaces()
    this.emit('data-loaded', {})
  }

  private makeFilterEnd(): HTMLButtonElement {
    const end = () => {
      this.setFilterObj(null)
      void this.startQuery()
    }
    const textContent = String(this.nls['showAllRecords'])
    return make('button', 'end-filter', { type: 'button', textContent, onclick: end })
  }

  // Fields and conditions

  /** The visible configured fields, or the layer's own if none are configured. Always includes the ID field. */
  _getOutFieldsFromLayerInfos(objectIdField: string): FieldRecord[] {
    const { fields = [] } = this.layer ?? {}
    const configured = withLayerFieldNames(this.configedInfo.layer, fields).fields ?? []
    const isIn = (records: FieldRecord[], { name }: FieldRecord) => records.some((one) => one.name === name)
    // The service would reject a query for a field that no longer exists.
    const known = configured.filter((record) => isIn(fields, record))
    const isAnyShown = known.some(({ show }) => show !== false)
    // If the layer has lost all visible fields, show those that the author hasn't hidden.
    const isLost = !isAnyShown && known.length < configured.length
    const records: FieldRecord[] =
      isLost || !configured.length ? fields.filter((field) => !isIn(known, field)) : known
    const own = records.find(({ name }) => name === objectIdField) ?? { name: objectIdField, show: false }
    const all = records.includes(own) || !objectIdField ? records : [...records, own]
    return all
      .filter((record) => record.show !== false || record === own)
      .map((record) => (record === own ? { ...record, _pk: true } : { ...record }))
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
    return joinConditions(this.#ownExpression, this.#filter?.expr) ?? '1=1'
  }

  get #ownExpression(): string | null {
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
    return this.isFiltered || !!(this.#area || this.layer?._narrowing || this.layer?._time)
  }

  async getLayerDefinition(): Promise<{ fields?: FieldRecord[]; [key: string]: unknown }> {
    this.layer ??= await this.readLayer()
    return JSON.parse(this.layer._json)
  }

  /** Only the visible fields, so that a filter can't reveal the values of hidden ones. */
  getFilterableFields(): FieldRecord[] {
    const { fields = [], objectIdField = '' } = this.layer ?? {}
    const shown = this._getOutFieldsFromLayerInfos(objectIdField).filter(({ show }) => show !== false)
    return this._processExecuteFields(fields, shown)
  }

  getFilterObj(): FilterObject | null {
    return this.#filter
  }

  setFilterObj(filter: FilterObject | null): void {
    this.#filter = filter
  }

  // Selected records on the map

  protected override onRowClick(ids: RowId[]): void {
    this.#places.closePopup()
    this.select(ids)
    void this.markPlaces()
    this.emit('row-click', { table: this, selectedIds: [...ids] })
  }

  /** Marks the selected records on the map, page by page as their geometries arrive. */
  private async markPlaces(): Promise<void> {
    if (!this.selectionRows.length || this.layerInfo.isTable) {
      this.#stopAsking()
      this.#places.clear()
      return
    }
    let isFirst = true
    await this.ask([this.layer!.objectIdField], (features) => {
      if (isFirst) this.selectFeatures('rowclick', features)
      else this.#places.mark(features, true)
      isFirst = false
    })
  }

  #stopAsking(): AbortSignal {
    this.#asking?.abort()
    this.#asking = new AbortController()
    return this.#asking.signal
  }

  /**
   * Reads the selected records with their geometries, and cancels an earlier read. Returns whether all of them arrived.
   */
  private async ask(outFields: string[], take: (features: Graphic[]) => void): Promise<boolean> {
    const signal = this.#stopAsking()
    const objectIds = this.selectionRows
    const outSpatialReference = this.map.spatialReference
    const query = { objectIds, outFields, outSpatialReference, returnGeometry: true }
    try {
      const held = this.isSupportQueryOnClient() ? this.layer!._held : this.#held
      if (held) {
        const wanted = new Set(objectIds)
        take(held.filter(({ attributes }) => wanted.has(attributes[this.key] as RowId)))
        return true
      }
      for await (const { features } of readPages(this.layer!.url!, query, { signal })) {
        if (signal.aborted) return false
        take(features)
      }
      return true
    } catch (error) {
      if (!signal.aborted) {
        console.error(error)
        this.tellMissing()
      }
      return false
    }
  }

  /** "rowclick" and "selectall" mark the features on the map, and "zoom" zooms to them. */
  selectFeatures(mode: 'rowclick' | 'selectall' | 'zoom', features: Graphic[]): void {
    if (!features.length) this.tellMissing()
    else if (mode !== 'zoom') this.#places.mark(features)
    else {
      const template = this.layerInfo.getInfoTemplate()
      this.#places.zoomTo(features, this.layer!, template).catch((error) => console.error(error))
    }
  }

  private tellMissing(): void {
    if (this.#message?.domNode?.isConnected) return
    this.#message = new Message({ message: sanitizeHTML(this.nls['dataNotAvailable']) })
  }

  override async zoomTo(): Promise<void> {
    if (!this.selectionRows.length || !this.layerInfo.isShowInMap()) return
    const found: Graphic[] = []
    const sign = setTimeout(() => this.showRefreshing(true), patience)
    const isAnswered = await this.ask(['*'], (features) => void found.push(...features))
    clearTimeout(sign)
    this.showRefreshing(false)
    if (!isAnswered || !this.actived || this.destroyed) return
    this.selectFeatures('selectall', found)
    this.selectFeatures('zoom', found)
  }

  override clearSelection(resetQuery = false): void {
    this.#places.closePopup()
    this.#stopAsking()
    this.#places.clear()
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
      outFields: this.shownFields(layer.fields),
      popupInfo: this.layerInfo.getPopupInfo() as PopupInfo | null,
    }
    const save = (more: object) => CSVUtils.exportCSVFromFeatureLayer(name, layer, { ...options, ...more })
    const { selectionRows: ids } = this
    if (store instanceof MemoryStore) {
      const datas = store.rowsOf(ids.length ? ids : undefined, order ? [order] : [])
      return datas.length ? save({ datas }) : CSVUtils.exportCSV(name, [], options.outFields)
    }
    const { objectIdField } = layer
    const orderByFields = order
      ? [`${order.attribute} ${order.descending ? 'DESC' : 'ASC'}`, `${objectIdField} ASC`]
      : null
    return save({
      filterExpression: this._getLayerFilterExpression(),
      query: { orderByFields, ...(ids.length ? { objectIds: ids } : { geometry: this.#area }) },
    })
  }
}
