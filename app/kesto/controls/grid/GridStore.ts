export type Row = Record<string, unknown>
export type RowId = number | string

export interface RowOrder {
  attribute: string
  descending?: boolean
}

/** The range of rows to return. All rows are sorted first. */
export interface RowRange {
  start?: number
  /** A store may return more or fewer rows, such as its `batchCount`. */
  count?: number
  sort?: RowOrder[]
  signal?: AbortSignal
}

/** Rows that may still be loading, and the total number of rows. */
export interface RowResponse extends PromiseLike<Row[]> {
  total: number | PromiseLike<number>
}

/**
 * The source of a grid's rows. Each store defines which queries it supports. A list of IDs requests only those rows.
 */
export interface GridStore {
  getIdentity(row: Row): RowId
  get(id: RowId): Row | undefined
  query(query: unknown, range: RowRange): RowResponse
  /** Returns the IDs of a range without the rows, to select thousands at once. */
  queryIds?(query: unknown, range: RowRange): PromiseLike<RowId[]>
  /** The number of rows in each response. */
  batchCount?: number
  /** Fires when rows were added, changed, or removed. */
  on?(type: 'change', listener: () => void): { remove(): void }
}
