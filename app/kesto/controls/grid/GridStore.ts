export type Row = Record<string, unknown>
export type RowId = number | string

export interface RowOrder {
  attribute: string
  descending?: boolean
}

/** Which part of the rows is wanted, and in which order they are counted. */
export interface RowRange {
  start?: number
  /** A store may answer with more or fewer: its `batchCount`, where it has one. */
  count?: number
  sort?: RowOrder[]
  signal?: AbortSignal
}

/** Rows that may still be on their way, and how many there are in all. */
export interface RowAnswer extends PromiseLike<Row[]> {
  total: number | PromiseLike<number>
}

/**
 * Where a grid has its rows from. What a query may be is between the store and who uses it; a list of ids asks
 * for those rows alone.
 */
export interface GridStore {
  getIdentity(row: Row): RowId
  get(id: RowId): Row | undefined
  query(query: unknown, range: RowRange): RowAnswer
  /** The ids of a range without its rows, for selecting thousands at once. */
  queryIds?(query: unknown, range: RowRange): PromiseLike<RowId[]>
  /** So many rows come with every answer. */
  batchCount?: number
  /** Tells of rows that were added, changed or removed. */
  on?(type: 'change', listener: () => void): { remove(): void }
}
