import { findMissing, nameIn, type RecordJson, withKey } from './keys'
import {
  type Query,
  type QueryResponse,
  type RunQuery,
  readAfterHighestId,
  readIdRanges,
  readNextPages,
  readSlices,
} from './strategies'

/** What a layer's description says about its responses. */
export interface LayerInfo {
  currentVersion?: number | null
  maxRecordCount?: number | null
  advancedQueryCapabilities?: { supportsPagination?: boolean } | null
}

export interface PagingOptions {
  /** Called with the total number of records if one response doesn't contain them all. */
  setTotal?: (total: number) => void
  /** How many requests run at the same time, so that the service is never idle. */
  concurrency?: number
}

/**
 * Reads all records that match a query, no matter how few the service returns at once and what it says about that.
 * Returns whether the result is complete. `describe` is only called if a response may be incomplete.
 */
export default async function* readRecords<Page extends QueryResponse>(
  runQuery: RunQuery<Page>,
  query: Query,
  describe: () => LayerInfo | Promise<LayerInfo>,
  options: PagingOptions = {},
): AsyncGenerator<Page, boolean> {
  const firstPage = await runQuery(query)
  const records = firstPage.features ?? []
  const pageSize = records.length
  const isTruncated = firstPage.exceededTransferLimit
  if (!(isTruncated ?? (pageSize && mayBeTruncated(pageSize, await describe())))) {
    yield firstPage
    return true
  }
  // A service that can't return the IDs may still return the number of records.
  const tryQuery = (changes: Query): Promise<QueryResponse> =>
    runQuery({ ...query, ...changes, returnGeometry: false }).catch(() => ({}))
  const { objectIds } = await tryQuery({ returnIdsOnly: true })
  const ids = objectIds ?? []
  const total = ids.length || (await tryQuery({ returnCountOnly: true })).count
  if (!isTruncated && total !== undefined && total <= pageSize) {
    yield firstPage
    return true
  }

  const idField =
    firstPage.objectIdFieldName ?? firstPage.fields?.find(({ type }) => type.endsWith('OID'))?.name ?? ''
  const key = nameIn(records[0], idField)
  const { outFields } = query
  const fieldNames = outFields ? String(outFields).split(',') : null
  const withIdField = key ? fieldNames : withKey(fieldNames, idField)
  if (withIdField !== fieldNames)
    return yield* readRecords(runQuery, { ...query, outFields: withIdField!.join() }, describe, options)
  // Without IDs, records can only be distinguished by all their fields.
  if (!key && !ids.length && fieldNames && !fieldNames.includes('*'))
    return yield* readRecords(runQuery, { ...query, outFields: '*' }, describe, options)
  if (total) options.setTotal?.(total)
  if (ids.length) {
    // Requests by ID return each record once, even if others are added or deleted in the meantime.
    if (key) yield firstPage
    const rest = key ? findMissing(ids, records, key) : ids
    yield* readSlices(runQuery, query, rest, {
      size: pageSize || 100,
      key,
      concurrency: options.concurrency ?? 3,
    })
    return true
  }
  yield firstPage
  if (!pageSize) return false
  const seen = new Set<unknown>()
  const isNew = ({ attributes }: RecordJson) => {
    const id = attributes?.[key]
    return !key || (!seen.has(id) && !!seen.add(id))
  }
  let count = records.filter(isNew).length
  const hasPages = !key || (await describe()).advancedQueryCapabilities?.supportsPagination
  const rangeReaders = key ? [...(total ? [readAfterHighestId] : []), readIdRanges] : []
  for (const readMore of [...(hasPages ? [readNextPages] : []), ...rangeReaders]) {
    const pages = readMore(runQuery, query, records, key)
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
function mayBeTruncated(size: number, { currentVersion, maxRecordCount }: LayerInfo): boolean {
  const isOld = !((currentVersion ?? 0) >= 10.1)
  if (maxRecordCount ? size >= maxRecordCount : isOld) return true
  // Some services return fewer records than they say, but a round number.
  return size % (isOld ? 10 : 100) === 0
}
