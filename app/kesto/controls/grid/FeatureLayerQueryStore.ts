import { abortable } from 'corvane/deferredUtils'
import type Geometry from 'corvane/geometry/Geometry'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type { CancellablePromise } from 'corvane/request'
import type FeatureSet from 'corvane/tasks/FeatureSet'
import QueryTask from 'corvane/tasks/QueryTask'
import Query from 'corvane/tasks/query'
import FeatureLayerQueryResult, { type QueryResult } from './FeatureLayerQueryResult'
import type { GridStore, Row, RowId, RowOrder, RowRange } from './GridStore'

export interface FeatureLayerQueryStoreOptions {
  layer: FeatureLayer
  /** The IDs of all matching records, in order, for a service that doesn't support pagination. */
  objectIds?: RowId[] | null
  where?: string | null
  spatialFilter?: Geometry | null
  totalCount: number
  batchCount?: number
}

/**
 * The records of a layer, which load page by page. A query is a list of IDs, or a function that creates one from the
 * rows read so far. Anything else requests all matching records.
 */
export default class FeatureLayerQueryStore implements GridStore {
  layer: FeatureLayer
  objectIds: RowId[] | null
  where: string | null
  spatialFilter: Geometry | null
  totalCount: number
  batchCount: number
  idProperty: string
  /** The time extent that the map showed of the layer when the store was created. */
  #timeExtent: Query['timeExtent']
  queryTask?: QueryTask
  /** The rows by ID. `_entityData` has them in the order in which they loaded. */
  data = new Map<RowId, Row>()
  _entityData: Row[] = []

  constructor(options: FeatureLayerQueryStoreOptions) {
    this.layer = options.layer
    this.objectIds = options.objectIds ?? null
    this.where = options.where ?? null
    this.spatialFilter = options.spatialFilter ?? null
    this.totalCount = options.totalCount
    this.batchCount = options.batchCount ?? 25
    this.idProperty = this.layer.objectIdField
    this.#timeExtent = this.layer._time ?? null
    if (this.layer.url) this.queryTask = new QueryTask(this.layer.url)
  }

  get(id: RowId): Row | undefined {
    return this.data.get(id)
  }

  getIdentity(row: Row): RowId {
    return row[this.idProperty] as RowId
  }

  query(query?: unknown, { start = 0, sort = [], signal }: RowRange = {}): QueryResult<Row> {
    const ids = this.idsOf(query)
    const page = ids ? this.readByIds(ids, start, sort, signal) : this.readByOffset(start, sort, signal)
    const rows = page.then((loaded) => this.storeRows(loaded))
    rows.catch((error) => {
      if (!signal?.aborted) console.error('FeatureLayerQueryStore queryFeatures failed.', error)
    })
    const total = rows.then(
      () => ids?.length ?? this.totalCount,
      () => 0,
    )
    return FeatureLayerQueryResult(Object.assign(rows, { total }))
  }

  /** The IDs of a range, in order. This takes one or two requests, however long the range is. */
  async queryIds(query: unknown, { start = 0, count, sort = [], signal }: RowRange): Promise<RowId[]> {
    const knownIds = this.idsOf(query)
    // A service returns the IDs of all records or none. For some records, requesting only their ID field is less data.
    const size = Math.min(count ?? this.totalCount, this.totalCount - start)
    if (!knownIds && this.where && this.idProperty && size > 0 && size <= this.layer.maxRecordCount) {
      const range = {
        orderByFields: this.toOrderByFields(sort),
        start,
        num: size,
        outFields: [this.idProperty],
      }
      const rows = await this.requestRows({ ...this.getConditions(null), ...range }, signal)
      if (rows.length === size) return rows.map((row) => this.getIdentity(row))
    }
    const isInOrder = knownIds && (this.objectIds || !sort.length)
    const ids = isInOrder
      ? knownIds
      : await abortable(
          this.layer.queryIds({ ...this.getConditions(knownIds), orderByFields: this.toOrderByFields(sort) }),
          signal,
        )
    return ids.slice(start, count === undefined ? undefined : start + count)
  }

  private idsOf(query: unknown): RowId[] | null {
    const ids = typeof query === 'function' ? (query(this._entityData) as RowId[]) : query
    if (Array.isArray(ids) && (ids.length || this.objectIds)) return ids
    return this.objectIds
  }

  /** Sorts by ID last. Otherwise, records with equal values could be on several pages or on none. */
  private toOrderByFields(sort: RowOrder[]): string[] | null {
    if (!sort.length || this.objectIds) return null
    const order = sort.map(({ attribute, descending }) => `${attribute} ${descending ? 'DESC' : 'ASC'}`)
    return sort.some(({ attribute }) => attribute === this.idProperty)
      ? order
      : [...order, `${this.idProperty} ASC`]
  }

  private getConditions(objectIds: RowId[] | null): Partial<Query> {
    if (objectIds) return { objectIds }
    return { where: this.where, geometry: this.spatialFilter, timeExtent: this.#timeExtent }
  }

  private async readByIds(ids: RowId[], start: number, sort: RowOrder[], signal?: AbortSignal) {
    const orderByFields = this.toOrderByFields(sort)
    // If there is a sort order, request a page of all IDs. Otherwise, each page would be sorted by itself.
    if (orderByFields) return this.readPage({ objectIds: ids, orderByFields }, start, ids.length, signal)
    const remaining = new Set(ids.slice(start, start + this.batchCount))
    const rowsById = new Map<RowId, Row>()
    // A service may return fewer records than requested. Those that it never returns no longer exist.
    while (remaining.size) {
      const rows = await this.requestRows({ objectIds: [...remaining] }, signal)
      const newRows = rows.filter((row) => remaining.delete(this.getIdentity(row)))
      for (const row of newRows) rowsById.set(this.getIdentity(row), row)
      if (!newRows.length) break
    }
    if (!this.objectIds) return [...rowsById.values()]
    return ids
      .slice(start, start + this.batchCount)
      .flatMap((id) => (rowsById.has(id) ? [rowsById.get(id)!] : []))
  }

  private async readByOffset(start: number, sort: RowOrder[], signal?: AbortSignal): Promise<Row[]> {
    if (!this.where) return []
    return this.readPage(
      { ...this.getConditions(null), orderByFields: this.toOrderByFields(sort) },
      start,
      this.totalCount,
      signal,
    )
  }

  private async readPage(query: Partial<Query>, start: number, total: number, signal?: AbortSignal) {
    const rows: Row[] = []
    const size = Math.min(this.batchCount, total - start)
    while (rows.length < size) {
      const page = { start: start + rows.length, num: this.batchCount - rows.length }
      const newRows = await this.requestRows({ ...query, ...page }, signal)
      if (!newRows.length) break
      rows.push(...newRows)
    }
    return rows
  }

  private async requestRows(query: Partial<Query>, signal?: AbortSignal): Promise<Row[]> {
    signal?.throwIfAborted()
    const fullQuery = new Query({ outFields: ['*'], returnGeometry: false, ...query })
    const request: CancellablePromise<FeatureSet> = this.queryTask
      ? this.queryTask.execute(fullQuery)
      : this.layer.queryFeatures(fullQuery)
    const { features, fields } = await abortable(request, signal)
    this.idProperty ||= fields?.find(({ type }) => type === 'corvaneFieldTypeOID')?.name ?? ''
    return features.map(({ attributes }) => attributes)
  }

  private storeRows(rows: Row[]): Row[] {
    for (const row of rows) this.data.set(this.getIdentity(row), row)
    this._entityData.push(...rows)
    return rows
  }
}
