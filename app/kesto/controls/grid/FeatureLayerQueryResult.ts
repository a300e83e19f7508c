type Test<T> = (value: T, index: number, list: T[]) => unknown

/** Rows that may be on their way, with the functions of a list: each waits for them, and can be gone on from. */
export interface QueryResult<T> extends Promise<T[]> {
  total: number | PromiseLike<number>
  forEach(act: Test<T>): QueryResult<T>
  filter(test: Test<T>): QueryResult<T>
  map<R>(change: (value: T, index: number, list: T[]) => R): QueryResult<R>
  some(test: Test<T>): Promise<boolean>
  every(test: Test<T>): Promise<boolean>
}

/** Nothing stays nothing. Without a total of its own a result has as many rows as have come. */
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
