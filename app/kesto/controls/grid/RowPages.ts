import type { Row } from './GridStore'

/** The rows that have loaded, page by page. */
export default class RowPages {
  #pages = new Map<number, Row[]>()

  constructor(readonly size: number) {}

  get isEmpty(): boolean {
    return !this.#pages.size
  }

  add(page: number, rows: Row[]): void {
    this.#pages.set(page, rows)
  }

  pageOf(index: number): number {
    return Math.floor(index / this.size)
  }

  /** Undefined if the row hasn't loaded yet, or null if it no longer exists. */
  at(index: number): Row | null | undefined {
    const rows = this.#pages.get(this.pageOf(index))
    return rows && (rows[index % this.size] ?? null)
  }

  /** The page of the first missing row on the way from one row to the other. */
  findMissing(from: number, to: number): number | undefined {
    const [first, last] = [this.pageOf(from), this.pageOf(to)]
    const step = first <= last ? 1 : -1
    for (let page = first; page !== last + step; page += step) if (!this.#pages.has(page)) return page
    return undefined
  }
}
