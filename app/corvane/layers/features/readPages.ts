import readRecords, { type PagingOptions } from 'rules/records/readRecords'
import readDescription from '../../readDescription'
import FeatureSet, { type FoundFeatures } from '../../tasks/FeatureSet'
import { descriptionOf } from '../../tasks/normalizeRecords'
import QueryTask from '../../tasks/QueryTask'
import Query from '../../tasks/query'
import Pages from './Pages'

/** Options to follow the progress of reading, and to cancel it when the results are no longer needed. */
export interface ReadOptions extends PagingOptions {
  signal?: AbortSignal
}

/** Reads all records that a query finds, page by page, no matter how few the service returns at a time. */
export default function readPages(
  url: string,
  query: Partial<Query>,
  options?: ReadOptions,
): Pages<FeatureSet> {
  return readPagesAsJson(url, query, options).map((page) => new FeatureSet(page))
}

/** Like `readPages`, but returns the JSON from the service. */
export function readPagesAsJson(
  url: string,
  query: Partial<Query>,
  options?: ReadOptions,
): Pages<FoundFeatures> {
  return new Pages(requestPages(url, query, options))
}

async function* requestPages(
  url: string,
  query: Partial<Query>,
  { signal, ...pagingOptions }: ReadOptions = {},
): AsyncGenerator<FoundFeatures, boolean> {
  const task = new QueryTask(url)
  const controller = new AbortController()
  const anySignal = signal ? AbortSignal.any([signal, controller.signal]) : controller.signal
  signal?.throwIfAborted()
  try {
    // Load the description before the first response: the field names and IDs in all responses depend on it.
    const description =
      descriptionOf(url) ?? (await readDescription<object>(url, { signal: anySignal }).catch(() => ({})))
    const isComplete = yield* readRecords(
      (pageQuery) => task._read(pageQuery, anySignal),
      task._content(new Query(query)),
      () => description,
      pagingOptions,
    )
    signal?.throwIfAborted()
    return isComplete
  } finally {
    controller.abort()
  }
}
