import { abortable } from '../../deferredUtils'
import type { Attributes } from '../../graphic'
import { unreadable } from '../../io/answer'
import ServiceError from '../../io/ServiceError'
import FeatureSet, { type FoundFeatures } from '../../tasks/FeatureSet'
import QueryTask from '../../tasks/QueryTask'
import Query from '../../tasks/query'

/** How a reading is followed, and ended by whoever has a newer question. */
export interface Reading {
  signal?: AbortSignal
  /** Told how many records there will be, where one answer doesn't hold them all. */
  expect?: (total: number) => void
  /** Requests under way together, so that the service is never idle. */
  together?: number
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
  { signal, expect, together = 3 }: Reading = {},
): AsyncGenerator<FoundFeatures> {
  const task = new QueryTask(url)
  const end = new AbortController()
  const ended = signal ? AbortSignal.any([signal, end.signal]) : end.signal
  const ask = (question: Query) => task._read(question, ended)

  signal?.throwIfAborted()
  const first = await ask(new Query(query))
  const size = first.features.length
  const isCut = first.exceededTransferLimit
  // Old services don't say that there is more; what they hand out at most is a round number.
  const mayBeCut = isCut === undefined && size > 0 && size % 100 === 0
  const readIds = () => abortable(task.executeForIds(new Query(query)), ended)
  // By their ids the records come each once, even if others are added or deleted meanwhile.
  const ids = isCut && size ? await readIds() : mayBeCut ? await readIds().catch(() => []) : []
  if (!isCut && ids.length <= size) {
    signal?.throwIfAborted()
    yield first
    return
  }
  if (!ids.length) throw new ServiceError(unreadable)
  expect?.(ids.length)
  const key = first.objectIdFieldName ?? first.fields?.find(({ type }) => type.endsWith('OID'))?.name ?? ''
  const isKnown = first.features.every(({ attributes }) => attributes && key in attributes)
  const rest = isKnown ? missingOf(ids, first.features, key) : ids
  if (isKnown) yield first

  const form: Partial<Query> = {
    ...query,
    where: null,
    text: null,
    geometry: null,
    distance: null,
    timeExtent: null,
    outFields: withKey(query.outFields, key),
  }
  const readSlice = async (slice: Ids): Promise<FoundFeatures> => {
    const page = await readByIds(ask, form, slice, key)
    const missing = key ? missingOf(slice, page.features, key) : []
    // What the service doesn't have at all is gone.
    if (!page.features.length || !missing.length) return page
    for (const feature of (await readSlice(missing)).features) page.features.push(feature)
    return page
  }
  const pages: Promise<FoundFeatures>[] = []
  try {
    for (let at = 0; at < rest.length || pages.length; ) {
      for (; at < rest.length && pages.length < together; at += size) {
        const page = readSlice(rest.slice(at, at + size))
        // Whoever waits for the page hears of its failure; an earlier one may have ended the reading already.
        page.catch(() => undefined)
        pages.push(page)
      }
      yield await pages.shift()!
    }
  } finally {
    end.abort()
  }
}

type Ids = (number | string)[]

/** By their ids records are told apart. */
export function withKey(outFields: string[] | null | undefined, key: string): string[] | null {
  const isThere = !outFields || !key || outFields.includes('*') || outFields.includes(key)
  return isThere ? (outFields ?? null) : [...outFields, key]
}

/** Some services refuse long lists of ids, but take them as a condition. */
export async function readByIds<Page>(
  ask: (query: Query) => Promise<Page>,
  query: Partial<Query>,
  objectIds: Ids,
  key: string,
): Promise<Page> {
  try {
    return await ask(new Query({ ...query, objectIds }))
  } catch (error) {
    if (!key || Number((error as ServiceError).code) !== 400) throw error
    return ask(new Query({ ...query, where: objectIds.map((id) => `${key} = ${id}`).join(' OR ') }))
  }
}

/** Those whose records aren't among the features. */
export function missingOf(ids: Ids, features: { attributes?: Attributes | null }[], key: string): Ids {
  const came = new Set(features.map(({ attributes }) => String(attributes?.[key])))
  return ids.filter((id) => !came.has(String(id)))
}
