type Test<T> = (value: T, index: number, list: T[]) => unknown

/**
 * A promise of rows, with the methods of an array. Each method waits for the rows, and most return another such result.
 */
export interface QueryResult<T> extends Promise<T[]> {
  total: number | PromiseLike<number>
  forEach(act: Test<T>): QueryResult<T>
  filter(test: Test<T>): QueryResult<T>
  map<R>(change: (value: T, index: number, list: T[]) => R): QueryResult<R>
  some(test: Test<T>): Promise<boolean>
  every(test: Test<T>): Promise<boolean>
}

/** Returns undefined if there is no response. Without a `total`, the number of rows is used. */
export default function FeatureLayerQueryResult<T>(
  answer: T[] | (PromiseLike<T[]> & { total?: number | PromiseLike<number> }),
): QueryResult<T>
export default function FeatureLayerQueryResult(answer: null | undefined): undefined
export default function FeatureLayerQueryResult<T>(
  answer: T[] | (PromiseLike<T[]> & { total?: number | PromiseLike<number> }) | null | undefined,
): QueryResult<T> | undefined {
  if (!answer) return undefined
  const rows = Promise.resolve(answer)
  const count = () =>
    rows.then(
      ({ length }) => length,
      () => 0,
    )
  return Object.assign(
    rows.then((list) => list),
    {
      total: ('total' in answer ? answer.total : undefined) ?? count(),
      forEach: (act: Test<T>) =>
        FeatureLayerQueryResult(
          rows.then((list) => {
            list.forEach(act)
            return list
          }),
        ),
      filter: (test: Test<T>) => FeatureLayerQueryResult(rows.then((list) => list.filter(test))),
      map: <R>(change: (value: T, index: number, list: T[]) => R) =>
        FeatureLayerQueryResult(rows.then((list) => list.map(change))),
      some: (test: Test<T>) => rows.then((list) => list.some(test)),
      every: (test: Test<T>) => rows.then((list) => list.every(test)),
    },
  )
}
