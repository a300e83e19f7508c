import { findMissing, type Id, type RecordJson, readByIds } from './keys'

/** The parameters of a query. */
export type Query = Record<string, unknown>

export interface QueryResponse {
  /** Some services return null if there are none. */
  features?: RecordJson[] | null
  /** Whether there are more. Old services never say so, and most others only if there are. */
  exceededTransferLimit?: boolean
  objectIdFieldName?: string
  fields?: { name: string; type: string }[] | null
  objectIds?: Id[] | null
  count?: number
}

export type RunQuery<Page> = (query: Query) => Promise<Page>

/** The parameters that select records. */
const conditions = [
  ...['where', 'text', 'time', 'distance', 'units'],
  ...['geometry', 'geometryType', 'inSR', 'spatialRel', 'relationParam'],
]

interface SliceOptions {
  /** Records per request. */
  size: number
  key: string
  /** How many requests run at the same time. */
  concurrency: number
}

/** Reads records by ID. IDs that no longer exist are skipped. */
export async function* readSlices<Page extends QueryResponse>(
  runQuery: RunQuery<Page>,
  query: Query,
  ids: Id[],
  { size, key, concurrency }: SliceOptions,
): AsyncGenerator<Page> {
  const params = Object.fromEntries(Object.entries(query).filter(([name]) => !conditions.includes(name)))
  const read = async (slice: Id[]): Promise<Page> => {
    const page = await readByIds(runQuery, params, slice, key)
    const records = page.features ?? []
    if (!records.length || records.length >= slice.length) return page
    // If the records don't show which ones are missing, request all of them again in two halves.
    const middle = slice.length >> 1
    const missing = findMissing(slice, records, key)
    const canIdentify = missing.length < slice.length
    const rest = canIdentify ? [missing] : [slice.slice(0, middle), slice.slice(middle)]
    const features = canIdentify ? [...records] : []
    for (const part of rest) for (const record of (await read(part)).features ?? []) features.push(record)
    return { ...page, features }
  }
  const pages: Promise<Page>[] = []
  for (let index = 0; index < ids.length || pages.length; ) {
    for (; index < ids.length && pages.length < concurrency; index += size) {
      const page = read(ids.slice(index, index + size))
      // The code that awaits a page gets its error. If an earlier page has already failed, nothing awaits this one, so
      // handle the error here, too.
      page.catch(() => undefined)
      pages.push(page)
    }
    yield await pages.shift()!
  }
}

/** Reads the pages after the first one. Returns false if the service doesn't support paging. */
export async function* readNextPages<Page extends QueryResponse>(
  runQuery: RunQuery<Page>,
  query: Query,
  firstRecords: RecordJson[],
): AsyncGenerator<Page, boolean> {
  const textsOf = (records: RecordJson[]) => new Set(records.map((record) => JSON.stringify(record)))
  let lastTexts = textsOf(firstRecords)
  for (let start = firstRecords.length; ; ) {
    const page = await runQuery({ ...query, resultOffset: start, resultRecordCount: firstRecords.length })
    const records = page.features ?? []
    const texts = textsOf(records)
    // Some services return the same page again, whatever is requested.
    if (records.length && [...texts].every((text) => lastTexts.has(text))) return false
    yield page
    lastTexts = texts
    start += records.length
    if (!(page.exceededTransferLimit ?? records.length >= firstRecords.length) || !records.length) return true
  }
}

/**
 * Continues after the highest ID, in case the service returns the lowest IDs first. The caller checks the total number.
 */
export function readAfterHighestId<Page extends QueryResponse>(
  runQuery: RunQuery<Page>,
  query: Query,
  firstRecords: RecordJson[],
  key: string,
): AsyncGenerator<Page, boolean> {
  return readIdRanges(runQuery, query, firstRecords, key, true)
}

/** Requests ranges of IDs, and divides each until one response contains all its records. */
export async function* readIdRanges<Page extends QueryResponse>(
  runQuery: RunQuery<Page>,
  query: Query,
  firstRecords: RecordJson[],
  key: string,
  isInOrder = false,
): AsyncGenerator<Page, boolean> {
  const { where } = query
  const ranges: [from: number, to: number][] = []
  const divide = (records: RecordJson[], [from, to]: [number, number]) => {
    const ids = records.map(({ attributes }) => Number(attributes?.[key])).sort((a, b) => a - b)
    const middle = isInOrder ? ids.at(-1)! + 1 : ids[ids.length >> 1]!
    ranges.push([middle, to])
    if (!isInOrder) ranges.push([from, middle])
    return middle > ids[0]!
  }
  if (!divide(firstRecords, [-Infinity, Infinity])) return false
  for (let range = ranges.pop(); range; range = ranges.pop()) {
    const [from, to] = range
    const clauses = [
      where ? `(${where})` : '',
      from > -Infinity ? `${key} >= ${from}` : '',
      to < Infinity ? `${key} < ${to}` : '',
    ]
    const page = await runQuery({ ...query, where: clauses.filter(Boolean).join(' AND ') })
    yield page
    const records = page.features ?? []
    const isTruncated = page.exceededTransferLimit || records.length >= firstRecords.length
    if (isTruncated && !divide(records, range)) return false
  }
  return true
}
