import Evented from 'toolkit/Evented'
import { locale } from 'toolkit/i18n'
import type { GridStore, Row, RowId, RowOrder, RowRange, RowResponse } from './GridStore'

/** Rows that are all in memory. A query is a list of IDs or a filter function. Anything else returns all rows. */
export default class MemoryStore extends Evented<{ change: [] }> implements GridStore {
  #rows: Map<RowId, Row>
  /** The last sorted result, because a grid requests one part after the other. */
  #cached: { query: unknown; sort: string; rows: Row[] } | undefined

  constructor(
    rows: Row[],
    readonly idProperty: string,
  ) {
    super()
    this.#rows = new Map(rows.map((row) => [this.getIdentity(row), row]))
  }

  get data(): Row[] {
    return [...this.#rows.values()]
  }

  getIdentity(row: Row): RowId {
    return row[this.idProperty] as RowId
  }

  get(id: RowId): Row | undefined {
    return this.#rows.get(id)
  }

  /** Adds a row, or replaces the one with the same ID. */
  put(row: Row): void {
    this.#rows.set(this.getIdentity(row), row)
    this.#handleChange()
  }

  remove(id: RowId): void {
    if (this.#rows.delete(id)) this.#handleChange()
  }

  query(query?: unknown, { start = 0, count, sort = [] }: RowRange = {}): RowResponse {
    const rows = this.rowsOf(query, sort)
    const page = rows.slice(start, count === undefined ? undefined : start + count)
    return Object.assign(Promise.resolve(page), { total: rows.length })
  }

  #handleChange(): void {
    this.#cached = undefined
    this.emit('change')
  }

  /** Returns all matching rows synchronously. */
  rowsOf(query?: unknown, sort: RowOrder[] = []): Row[] {
    const key = JSON.stringify(sort)
    const cached = this.#cached
    if (cached && cached.query === query && cached.sort === key) return cached.rows
    const ids = Array.isArray(query) && new Set(query as RowId[])
    const filter = ids ? (row: Row) => ids.has(this.getIdentity(row)) : query
    const matching =
      typeof filter === 'function' ? this.data.filter(filter as (row: Row) => boolean) : this.data
    const rows = sort.length ? matching.sort(byOrder(sort)) : matching
    this.#cached = { query, sort: key, rows }
    return rows
  }
}

/** Sorts like services do: missing values come first in ascending order, and last in descending order. */
function byOrder(sort: RowOrder[]): (a: Row, b: Row) => number {
  const { compare } = new Intl.Collator(locale.current)
  return (a, b) => {
    for (const { attribute, descending } of sort) {
      const [valueA, valueB] = [a[attribute], b[attribute]]
      const order =
        valueA == null || valueB == null
          ? Number(valueA != null) - Number(valueB != null)
          : typeof valueA === 'number' && typeof valueB === 'number'
            ? valueA - valueB
            : compare(String(valueA), String(valueB))
      if (order) return descending ? -order : order
    }
    return 0
  }
}
