import Evented from 'toolkit/Evented'
import { locale } from 'toolkit/i18n'
import type { GridStore, Row, RowAnswer, RowId, RowOrder, RowRange } from './GridStore'

/** Rows that are all in memory. A query is a list of IDs or a filter function. Anything else returns all rows. */
export default class MemoryStore extends Evented<{ change: [] }> implements GridStore {
  #rows: Map<RowId, Row>
  /** The last sorted result, because a grid requests one part after the other. */
  #ordered: { query: unknown; sort: string; rows: Row[] } | undefined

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
    this.#changed()
  }

  remove(id: RowId): void {
    if (this.#rows.delete(id)) this.#changed()
  }

  query(query?: unknown, { start = 0, count, sort = [] }: RowRange = {}): RowAnswer {
    const rows = this.rowsOf(query, sort)
    const part = rows.slice(start, count === undefined ? undefined : start + count)
    return Object.assign(Promise.resolve(part), { total: rows.length })
  }

  #changed(): void {
    this.#ordered = undefined
    this.emit('change')
  }

  /** Returns all matching rows synchronously. */
  rowsOf(query?: unknown, sort: RowOrder[] = []): Row[] {
    const key = JSON.stringify(sort)
    const known = this.#ordered
    if (known && known.query === query && known.sort === key) return known.rows
    const ids = Array.isArray(query) && new Set(query as RowId[])
    const isWanted = ids ? (row: Row) => ids.has(this.getIdentity(row)) : query
    const fitting =
      typeof isWanted === 'function' ? this.data.filter(isWanted as (row: Row) => boolean) : this.data
    const rows = sort.length ? fitting.sort(byOrder(sort)) : fitting
    this.#ordered = { query, sort: key, rows }
    return rows
  }
}

/** Sorts like services do: missing values come first in ascending order, and last in descending order. */
function byOrder(sort: RowOrder[]): (a: Row, b: Row) => number {
  const { compare } = new Intl.Collator(locale.current)
  return (a, b) => {
    for (const { attribute, descending } of sort) {
      const [one, other] = [a[attribute], b[attribute]]
      const order =
        one == null || other == null
          ? Number(one != null) - Number(other != null)
          : typeof one === 'number' && typeof other === 'number'
            ? one - other
            : compare(String(one), String(other))
      if (order) return descending ? -order : order
    }
    return 0
  }
}
