import { heed } from 'corvane/deferredUtils'
import type { CancellablePromise } from 'corvane/request'
import type FeatureSet from 'corvane/tasks/FeatureSet'
import QueryTask from 'corvane/tasks/QueryTask'
import Query from 'corvane/tasks/query'
import type { Course } from './follow'

/** Requests that are under way together, so that the service is never idle. */
const ahead = 3

/** All records that a query finds, however few of them the service hands out at once. */
export default async function* readPages(
  url: string,
  query: Partial<Query>,
  { signal, expect }: Course,
): AsyncGenerator<FeatureSet> {
  const task = new QueryTask(url)
  const stop = new AbortController()
  const stopped = AbortSignal.any([signal, stop.signal])
  const ask = <T>(request: CancellablePromise<T>): Promise<T> => {
    const answer = heed(request, stopped)
    // Whoever waits for the page hears of its failure; an earlier one may have ended the export already.
    answer.catch(() => undefined)
    return answer
  }

  signal.throwIfAborted()
  const first = await ask(task.execute(new Query(query)))
  if (!first.exceededTransferLimit) {
    yield first
    return
  }
  // By their ids the records come each once, even if others are added or deleted meanwhile.
  const ids = await ask(task.executeForIds(new Query(query)))
  const size = first.features.length
  if (!ids.length || !size) throw new Error(kestoNls.exportTo.incomplete)
  expect(ids.length)
  const pages: Promise<FeatureSet>[] = []
  try {
    for (let at = 0; at < ids.length; at += size) {
      const objectIds = ids.slice(at, at + size)
      pages.push(ask(task.execute(new Query({ ...query, objectIds }))))
      if (pages.length === ahead) yield await pages.shift()!
    }
    while (pages.length) yield await pages.shift()!
  } finally {
    stop.abort()
  }
}
