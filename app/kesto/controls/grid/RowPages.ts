import type { Row } from './GridStore'

/** The rows that have been read, page by page. */
export default class RowPages {
  #pages = new Map<number, Row[]>()

  constructor(readonly size: number) {}

  get isEmpty(): boolean {
    return !this.#pages.size
  }

  take(page: number, rows: Row[]): void {
    this.#pages.set(page, rows)
  }

  pageOf(index: number): number {
    return Math.floor(index / this.size)
  }

  /** Undefined: not read yet; null: counted, but gone when it was asked for. */
  at(index: number): Row | null | undefined {
    const rows = this.#pages.get(this.pageOf(index))
    return rows && (rows[index % this.size] ?? null)
  }

  /** The page of the first row that isn't read yet, in the order of going from one row to the other. */
  missing(from: number, to: number): number | undefined {
    const [first, last] = [this.pageOf(from), this.pageOf(to)]
    const step = first <= last ? 1 : -1
    for (let page = first; page !== last + step; page += step) if (!this.#pages.has(page)) return page
    return undefined
  }
}
