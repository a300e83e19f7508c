import { missingOf, nameIn, type RecordJson, withKey } from './keys'
import { type Answer, type Ask, type Question, readBehind, readOn, readRanges, readSlices } from './ways'

/** What a layer's description says about its responses. */
export interface Described {
  currentVersion?: number | null
  maxRecordCount?: number | null
  advancedQueryCapabilities?: { supportsPagination?: boolean } | null
}

export interface Course {
  /** Called with the total number of records if one response doesn't contain them all. */
  expect?: (total: number) => void
  /** How many requests run at the same time, so that the service is never idle. */
  together?: number
}

/**
 * Reads all records that match a query, no matter how few the service returns at once and what it says about that.
 * Returns whether the result is complete. `describe` is only called if a response may be incomplete.
 */
export default async function* readRecords<Page extends Answer>(
  ask: Ask<Page>,
  question: Question,
  describe: () => Described | Promise<Described>,
  course: Course = {},
): AsyncGenerator<Page, boolean> {
  const first = await ask(question)
  const records = first.features ?? []
  const size = records.length
  const isCut = first.exceededTransferLimit
  if (!(isCut ?? (size && mayBeCut(size, await describe())))) {
    yield first
    return true
  }
  // A service that can't return the IDs may still return the number of records.
  const tryTo = (wish: Question): Promise<Answer> =>
    ask({ ...question, ...wish, returnGeometry: false }).catch(() => ({}))
  const { objectIds } = await tryTo({ returnIdsOnly: true })
  const ids = objectIds ?? []
  const total = ids.length || (await tryTo({ returnCountOnly: true })).count
  if (!isCut && total !== undefined && total <= size) {
    yield first
    return true
  }

  const named = first.objectIdFieldName ?? first.fields?.find(({ type }) => type.endsWith('OID'))?.name ?? ''
  const key = nameIn(records[0], named)
  const { outFields } = question
  const listed = outFields ? String(outFields).split(',') : null
  const wanted = key ? listed : withKey(listed, named)
  if (wanted !== listed)
    return yield* readRecords(ask, { ...question, outFields: wanted!.join() }, describe, course)
  // Without IDs, records can only be distinguished by all their fields.
  if (!key && !ids.length && listed && !listed.includes('*'))
    return yield* readRecords(ask, { ...question, outFields: '*' }, describe, course)
  if (total) course.expect?.(total)
  if (ids.length) {
    // Requests by ID return each record once, even if others are added or deleted in the meantime.
    if (key) yield first
    const rest = key ? missingOf(ids, records, key) : ids
    yield* readSlices(ask, question, rest, { size: size || 100, key, together: course.together ?? 3 })
    return true
  }
  yield first
  if (!size) return false
  const seen = new Set<unknown>()
  const isNew = ({ attributes }: RecordJson) => {
    const id = attributes?.[key]
    return !key || (!seen.has(id) && !!seen.add(id))
  }
  let count = records.filter(isNew).length
  const hasPages = !key || (await describe()).advancedQueryCapabilities?.supportsPagination
  const ranges = key ? [...(total ? [readBehind] : []), readRanges] : []
  for (const way of [...(hasPages ? [readOn] : []), ...ranges]) {
    const pages = way(ask, question, records, key)
    let next = await pages.next()
    for (; !next.done; next = await pages.next()) {
      const features = (next.value.features ?? []).filter(isNew)
      count += features.length
      if (features.length) yield { ...next.value, features }
    }
    if (next.value && count >= (total ?? 0)) return true
  }
  return false
}

/**
 * Whether a response may be incomplete, although the service doesn't say so: it contains as many records as allowed.
 */
function mayBeCut(size: number, { currentVersion, maxRecordCount }: Described): boolean {
  const isOld = !((currentVersion ?? 0) >= 10.1)
  if (maxRecordCount ? size >= maxRecordCount : isOld) return true
  // Some services return fewer records than they say, but a round number.
  return size % (isOld ? 10 : 100) === 0
}
