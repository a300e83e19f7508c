import readRecords, { type Course } from 'rules/records/readRecords'
import readDescription from '../../readDescription'
import FeatureSet, { type FoundFeatures } from '../../tasks/FeatureSet'
import { descriptionOf } from '../../tasks/ownWords'
import QueryTask from '../../tasks/QueryTask'
import Query from '../../tasks/query'
import Pages from './Pages'

/** Options to follow the progress of reading, and to cancel it when the results are no longer needed. */
export interface Reading extends Course {
  signal?: AbortSignal
}

/** Reads all records that a query finds, page by page, no matter how few the service returns at a time. */
export default function readPages(url: string, query: Partial<Query>, reading?: Reading): Pages<FeatureSet> {
  return readAnswers(url, query, reading).as((page) => new FeatureSet(page))
}

/** Like `readPages`, but returns the JSON from the service. */
export function readAnswers(url: string, query: Partial<Query>, reading?: Reading): Pages<FoundFeatures> {
  return new Pages(ask(url, query, reading))
}

async function* ask(
  url: string,
  query: Partial<Query>,
  { signal, ...course }: Reading = {},
): AsyncGenerator<FoundFeatures, boolean> {
  const task = new QueryTask(url)
  const end = new AbortController()
  const ended = signal ? AbortSignal.any([signal, end.signal]) : end.signal
  signal?.throwIfAborted()
  try {
    // Load the description before the first response: the field names and IDs in all responses depend on it.
    const described =
      descriptionOf(url) ?? (await readDescription<object>(url, { signal: ended }).catch(() => ({})))
    const isWhole = yield* readRecords(
      (question) => task._read(question, ended),
      task._content(new Query(query)),
      () => described,
      course,
    )
    signal?.throwIfAborted()
    return isWhole
  } finally {
    end.abort()
  }
}
