import readRecords, { type Course } from 'rules/records/readRecords'
import readDescription from '../../readDescription'
import FeatureSet, { type FoundFeatures } from '../../tasks/FeatureSet'
import { descriptionOf } from '../../tasks/ownWords'
import QueryTask from '../../tasks/QueryTask'
import Query from '../../tasks/query'
import Pages from './Pages'

/** How a reading is followed, and ended by whoever has a newer question. */
export interface Reading extends Course {
  signal?: AbortSignal
}

/** All records that a query finds, answer after answer, however few of them the service hands out at once. */
export default function readPages(url: string, query: Partial<Query>, reading?: Reading): Pages<FeatureSet> {
  return readAnswers(url, query, reading).as((page) => new FeatureSet(page))
}

/** The same as the service gives it. */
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
    // All answers are told in its words: known only after the first, it would make other records of the next.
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
