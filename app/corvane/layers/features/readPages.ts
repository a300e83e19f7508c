import readRecords, { type Course } from 'rules/records/readRecords'
import Incomplete from '../../io/Incomplete'
import readDescription from '../../readDescription'
import FeatureSet, { type FoundFeatures } from '../../tasks/FeatureSet'
import { descriptionOf } from '../../tasks/ownWords'
import QueryTask from '../../tasks/QueryTask'
import Query from '../../tasks/query'

/** How a reading is followed, and ended by whoever has a newer question. */
export interface Reading extends Course {
  signal?: AbortSignal
}

/** All records that a query finds, answer after answer, however few of them the service hands out at once. */
export default async function* readPages(
  url: string,
  query: Partial<Query>,
  reading?: Reading,
): AsyncGenerator<FeatureSet> {
  for await (const page of readAnswers(url, query, reading)) yield new FeatureSet(page)
}

/** The same as the service gives it. */
export async function* readAnswers(
  url: string,
  query: Partial<Query>,
  { signal, ...course }: Reading = {},
): AsyncGenerator<FoundFeatures> {
  const task = new QueryTask(url)
  const end = new AbortController()
  const ended = signal ? AbortSignal.any([signal, end.signal]) : end.signal
  signal?.throwIfAborted()
  try {
    // All answers are told in its words: known only after the first, it would make other records of the next.
    const described =
      descriptionOf(url) ?? (await readDescription<object>(url, { signal: ended }).catch(() => ({})))
    const content = task._content(new Query(query))
    const isWhole = yield* readRecords(
      (question) => task._read(question, ended),
      content,
      () => described,
      course,
    )
    signal?.throwIfAborted()
    if (!isWhole) throw new Incomplete()
  } finally {
    end.abort()
  }
}
