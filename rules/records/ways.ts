import { type Id, missingOf, type RecordJson, readByIds } from './keys'

/** The parameters of a query. */
export type Question = Record<string, unknown>

export interface Answer {
  /** Some services return null if there are none. */
  features?: RecordJson[] | null
  /** Whether there are more. Old services never say so, and most others only if there are. */
  exceededTransferLimit?: boolean
  objectIdFieldName?: string
  fields?: { name: string; type: string }[] | null
  objectIds?: Id[] | null
  count?: number
}

export type Ask<Page> = (question: Question) => Promise<Page>

/** The parameters that select records. */
const conditions = [
  ...['where', 'text', 'time', 'distance', 'units'],
  ...['geometry', 'geometryType', 'inSR', 'spatialRel', 'relationParam'],
]

interface Slices {
  /** Records per request. */
  size: number
  key: string
  /** How many requests run at the same time. */
  together: number
}

/** Reads records by ID. IDs that no longer exist are skipped. */
export async function* readSlices<Page extends Answer>(
  ask: Ask<Page>,
  question: Question,
  ids: Id[],
  { size, key, together }: Slices,
): AsyncGenerator<Page> {
  const form = Object.fromEntries(Object.entries(question).filter(([name]) => !conditions.includes(name)))
  const read = async (slice: Id[]): Promise<Page> => {
    const page = await readByIds(ask, form, slice, key)
    const records = page.features ?? []
    if (!records.length || records.length >= slice.length) return page
    // If the records don't show which ones are missing, request all of them again in two halves.
    const middle = slice.length >> 1
    const missing = missingOf(slice, records, key)
    const isNamed = missing.length < slice.length
    const rest = isNamed ? [missing] : [slice.slice(0, middle), slice.slice(middle)]
    const features = isNamed ? [...records] : []
    for (const part of rest) for (const record of (await read(part)).features ?? []) features.push(record)
    return { ...page, features }
  }
  const pages: Promise<Page>[] = []
  for (let at = 0; at < ids.length || pages.length; ) {
    for (; at < ids.length && pages.length < together; at += size) {
      const page = read(ids.slice(at, at + size))
      // The code that awaits a page gets its error. If an earlier page has already failed, nothing awaits this one, so
      // handle the error here, too.
      page.catch(() => undefined)
      pages.push(page)
    }
    yield await pages.shift()!
  }
}

/** Reads the pages after the first one. Returns false if the service doesn't support paging. */
export async function* readOn<Page extends Answer>(
  ask: Ask<Page>,
  question: Question,
  first: RecordJson[],
): AsyncGenerator<Page, boolean> {
  const textsOf = (records: RecordJson[]) => new Set(records.map((record) => JSON.stringify(record)))
  let last = textsOf(first)
  for (let start = first.length; ; ) {
    const page = await ask({ ...question, resultOffset: start, resultRecordCount: first.length })
    const records = page.features ?? []
    const texts = textsOf(records)
    // Some services return the same page again, whatever is requested.
    if (records.length && [...texts].every((text) => last.has(text))) return false
    yield page
    last = texts
    start += records.length
    if (!(page.exceededTransferLimit ?? records.length >= first.length) || !records.length) return true
  }
}

/**
 * Continues after the highest ID, in case the service returns the lowest IDs first. The caller checks the total number.
 */
export function readBehind<Page extends Answer>(
  ask: Ask<Page>,
  question: Question,
  first: RecordJson[],
  key: string,
): AsyncGenerator<Page, boolean> {
  return readRanges(ask, question, first, key, true)
}

/** Requests ranges of IDs, and divides each until one response contains all its records. */
export async function* readRanges<Page extends Answer>(
  ask: Ask<Page>,
  question: Question,
  first: RecordJson[],
  key: string,
  isInOrder = false,
): AsyncGenerator<Page, boolean> {
  const { where } = question
  const ranges: [from: number, to: number][] = []
  const divide = (records: RecordJson[], [from, to]: [number, number]) => {
    const ids = records.map(({ attributes }) => Number(attributes?.[key])).sort((a, b) => a - b)
    const middle = isInOrder ? ids.at(-1)! + 1 : ids[ids.length >> 1]!
    ranges.push([middle, to])
    if (!isInOrder) ranges.push([from, middle])
    return middle > ids[0]!
  }
  if (!divide(first, [-Infinity, Infinity])) return false
  for (let range = ranges.pop(); range; range = ranges.pop()) {
    const [from, to] = range
    const clauses = [
      where ? `(${where})` : '',
      from > -Infinity ? `${key} >= ${from}` : '',
      to < Infinity ? `${key} < ${to}` : '',
    ]
    const page = await ask({ ...question, where: clauses.filter(Boolean).join(' AND ') })
    yield page
    const records = page.features ?? []
    const isCut = page.exceededTransferLimit || records.length >= first.length
    if (isCut && !divide(records, range)) return false
  }
  return true
}
