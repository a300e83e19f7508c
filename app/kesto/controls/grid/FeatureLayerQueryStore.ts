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
  /** All matching records by their ids, in order, for a service that can't hand out pages. */
  objectIds?: RowId[] | null
  where?: string | null
  spatialFilter?: Geometry | null
  totalCount: number
  batchCount?: number
}

/**
 * The records of a layer page by page, as its service hands them out. A query is a list of ids, or a function that
 * makes one of the rows read so far; anything else asks for all records that match.
 */
export default class FeatureLayerQueryStore implements GridStore {
  layer: FeatureLayer
  objectIds: RowId[] | null
  where: string | null
  spatialFilter: Geometry | null
  totalCount: number
  batchCount: number
  idProperty: string
  /** The time whose records it has: the one that the map shows of the layer when it is made. */
  #timeExtent: Query['timeExtent']
  queryTask?: QueryTask
  /** Rows by id, and in the order in which they came. */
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
    const rows = page.then((found) => this.keep(found))
    rows.catch((error) => {
      if (!signal?.aborted) console.error('FeatureLayerQueryStore queryFeatures failed.', error)
    })
    const total = rows.then(
      () => ids?.length ?? this.totalCount,
      () => 0,
    )
    return FeatureLayerQueryResult(Object.assign(rows, { total }))
  }

  /** The ids of a range, in its order; one request or two, however long it is. */
  async queryIds(query: unknown, { start = 0, count, sort = [], signal }: RowRange): Promise<RowId[]> {
    const known = this.idsOf(query)
    // A service hands out ids for all records or none: for a part of them, records without the rest are less.
    const size = Math.min(count ?? this.totalCount, this.totalCount - start)
    if (!known && this.where && this.idProperty && size > 0 && size <= this.layer.maxRecordCount) {
      const part = { orderByFields: this.orderOf(sort), start, num: size, outFields: [this.idProperty] }
      const rows = await this.ask({ ...this.conditions(null), ...part }, signal)
      if (rows.length === size) return rows.map((row) => this.getIdentity(row))
    }
    const isInOrder = known && (this.objectIds || !sort.length)
    const ids = isInOrder
      ? known
      : await abortable(
          this.layer.queryIds({ ...this.conditions(known), orderByFields: this.orderOf(sort) }),
          signal,
        )
    return ids.slice(start, count === undefined ? undefined : start + count)
  }

  private idsOf(query: unknown): RowId[] | null {
    const given = typeof query === 'function' ? (query(this._entityData) as RowId[]) : query
    if (Array.isArray(given) && (given.length || this.objectIds)) return given
    return this.objectIds
  }

  /** Records with the same value need an order of their own, or they come twice and others never. */
  private orderOf(sort: RowOrder[]): string[] | null {
    if (!sort.length || this.objectIds) return null
    const order = sort.map(({ attribute, descending }) => `${attribute} ${descending ? 'DESC' : 'ASC'}`)
    return sort.some(({ attribute }) => attribute === this.idProperty)
      ? order
      : [...order, `${this.idProperty} ASC`]
  }

  private conditions(objectIds: RowId[] | null): Partial<Query> {
    if (objectIds) return { objectIds }
    return { where: this.where, geometry: this.spatialFilter, timeExtent: this.#timeExtent }
  }

  private async readByIds(ids: RowId[], start: number, sort: RowOrder[], signal?: AbortSignal) {
    const orderByFields = this.orderOf(sort)
    // Each slice would be in an order of its own.
    if (orderByFields) return this.readPage({ objectIds: ids, orderByFields }, start, ids.length, signal)
    const wanted = new Set(ids.slice(start, start + this.batchCount))
    const found = new Map<RowId, Row>()
    // A service may hand out fewer than it was asked for; what it doesn't have at all is gone.
    while (wanted.size) {
      const rows = await this.ask({ objectIds: [...wanted] }, signal)
      const news = rows.filter((row) => wanted.delete(this.getIdentity(row)))
      for (const row of news) found.set(this.getIdentity(row), row)
      if (!news.length) break
    }
    if (!this.objectIds) return [...found.values()]
    return ids.slice(start, start + this.batchCount).flatMap((id) => (found.has(id) ? [found.get(id)!] : []))
  }

  private async readByOffset(start: number, sort: RowOrder[], signal?: AbortSignal): Promise<Row[]> {
    if (!this.where) return []
    return this.readPage(
      { ...this.conditions(null), orderByFields: this.orderOf(sort) },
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
      const more = await this.ask({ ...query, ...page }, signal)
      if (!more.length) break
      rows.push(...more)
    }
    return rows
  }

  private async ask(query: Partial<Query>, signal?: AbortSignal): Promise<Row[]> {
    signal?.throwIfAborted()
    const all = new Query({ outFields: ['*'], returnGeometry: false, ...query })
    const request: CancellablePromise<FeatureSet> = this.queryTask
      ? this.queryTask.execute(all)
      : this.layer.queryFeatures(all)
    const { features, fields } = await abortable(request, signal)
    this.idProperty ||= fields?.find(({ type }) => type === 'corvaneFieldTypeOID')?.name ?? ''
    return features.map(({ attributes }) => attributes)
  }

  private keep(rows: Row[]): Row[] {
    for (const row of rows) this.data.set(this.getIdentity(row), row)
    this._entityData.push(...rows)
    return rows
  }
}
