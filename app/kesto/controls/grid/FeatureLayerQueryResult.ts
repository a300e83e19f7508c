type Callback<T> = (value: T, index: number, list: T[]) => unknown

/**
 * A promise of rows, with the methods of an array. Each method waits for the rows, and most return another such result.
 */
export interface QueryResult<T> extends Promise<T[]> {
  total: number | PromiseLike<number>
  forEach(callback: Callback<T>): QueryResult<T>
  filter(test: Callback<T>): QueryResult<T>
  map<R>(transform: (value: T, index: number, list: T[]) => R): QueryResult<R>
  some(test: Callback<T>): Promise<boolean>
  every(test: Callback<T>): Promise<boolean>
}

/** Returns undefined if there is no response. Without a `total`, the number of rows is used. */
export default function FeatureLayerQueryResult<T>(
  response: T[] | (PromiseLike<T[]> & { total?: number | PromiseLike<number> }),
): QueryResult<T>
export default function FeatureLayerQueryResult(response: null | undefined): undefined
export default function FeatureLayerQueryResult<T>(
  response: T[] | (PromiseLike<T[]> & { total?: number | PromiseLike<number> }) | null | undefined,
): QueryResult<T> | undefined {
  if (!response) return undefined
  const rows = Promise.resolve(response)
  const countRows = () =>
    rows.then(
      ({ length }) => length,
      () => 0,
    )
  return Object.assign(
    rows.then((list) => list),
    {
      total: ('total' in response ? response.total : undefined) ?? countRows(),
      forEach: (callback: Callback<T>) =>
        FeatureLayerQueryResult(
          rows.then((list) => {
            list.forEach(callback)
            return list
          }),
        ),
      filter: (test: Callback<T>) => FeatureLayerQueryResult(rows.then((list) => list.filter(test))),
      map: <R>(transform: (value: T, index: number, list: T[]) => R) =>
        FeatureLayerQueryResult(rows.then((list) => list.map(transform))),
      some: (test: Callback<T>) => rows.then((list) => list.some(test)),
      every: (test: Callback<T>) => rows.then((list) => list.every(test)),
    },
  )
}
