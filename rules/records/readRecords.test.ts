import { expect, test } from 'vitest'
import readRecords, { type LayerInfo } from './readRecords'
import type { Query, QueryResponse } from './strategies'

const count = 3000

interface Server {
  info?: LayerInfo
  limit?: number
  /** Whether the server reports that there are more records. */
  reportsMore?: boolean
  key?: string
  /** Parameters that the server ignores. */
  ignores?: string[]
  /** Parameters that the server refuses. */
  refuses?: string[]
}

/** Imitates servers of different versions and kinds. Each has `count` records. */
function createServer({ limit = 250, reportsMore, key = 'OBJECTID', ignores = [], refuses = [] }: Server) {
  const sentQueries: Query[] = []
  const runQuery = async (sent: Query): Promise<QueryResponse> => {
    sentQueries.push(sent)
    if (refuses.some((name) => name in sent)) throw Object.assign(new Error('No.'), { code: 400 })
    const query = Object.fromEntries(Object.entries(sent).filter(([name]) => !ignores.includes(name)))
    const { where = '', objectIds, resultOffset = 0, resultRecordCount = limit } = query
    const [, from = 0] = / >= (\d+)/.exec(String(where)) ?? []
    const [, to = Infinity] = / < (\d+)/.exec(String(where)) ?? []
    const listed = / = /.test(String(where)) && String(where).match(/\d+/g)!.map(Number)
    const ids = ((objectIds ?? (listed || undefined)) as number[] | undefined) ?? allIds
    const found = ids.filter((id) => id >= Number(from) && id < Number(to))
    if (query['returnIdsOnly']) return { objectIds: found }
    if (query['returnCountOnly']) return { count: found.length }
    const start = Number(resultOffset)
    const end = start + Math.min(limit, Number(resultRecordCount))
    return {
      ...(key && { objectIdFieldName: 'OBJECTID' }),
      ...(reportsMore && found.length > end && { exceededTransferLimit: true }),
      features: found.slice(start, end).map((id) => ({
        attributes:
          query['outFields'] === 'KIND' ? { KIND: 'Oak' } : { ...(key && { [key]: id }), NAME: `${id}` },
      })),
    }
  }
  return { runQuery, sentQueries }
}

// The IDs, not in order.
const allIds = Array.from({ length: count }, (_, index) => ((index * 7) % count) + 1)
const modern: LayerInfo = {
  currentVersion: 10.5,
  maxRecordCount: 250,
  advancedQueryCapabilities: { supportsPagination: true },
}
const old: LayerInfo = { currentVersion: 10, maxRecordCount: 250 }
const optionalParams = ['returnIdsOnly', 'returnCountOnly', 'resultOffset']

test.each<[string, Server, isComplete?: boolean]>([
  ['a modern server', { info: modern, reportsMore: true }],
  ['an old server with a known limit', { info: old }],
  ['a server without a description', { limit: 237 }],
  ['a server that returns fewer records than its limit', { info: { ...old, maxRecordCount: 1000 } }],
  ['a server that ignores requests for IDs', { info: old, ignores: ['returnIdsOnly'] }],
  ['a server that refuses requests for IDs', { info: old, refuses: ['returnIdsOnly'] }],
  [
    'a server with paging, but without a list of IDs',
    { info: modern, reportsMore: true, refuses: ['returnIdsOnly'] },
  ],
  ['a server that wrongly claims to support paging', { info: modern, ignores: optionalParams }],
  ['a server that refuses lists of IDs', { info: old, refuses: ['objectIds'] }],
  ['an old server that returns only records', { info: old, ignores: optionalParams }],
  ['records without IDs', { info: old, key: '' }],
  ['pages of records without IDs', { info: modern, key: '', ignores: ['returnIdsOnly'] }],
  ['records without IDs on a server without paging', { info: old, key: '', ignores: optionalParams }, false],
  [
    'records without IDs, but with a total',
    { info: old, key: '', ignores: ['returnIdsOnly', 'resultOffset'] },
    false,
  ],
])('all records are read, or the rest is reported missing: %s', async (_, server, isComplete = true) => {
  const { runQuery } = createServer(server)
  const pages = readRecords(runQuery, { where: '1=1', outFields: '*' }, () => server.info ?? {})
  const names: unknown[] = []
  let next = await pages.next()
  for (; !next.done; next = await pages.next())
    for (const { attributes } of next.value.features!) names.push(attributes!['NAME'])
  expect(next.value).toBe(isComplete)
  expect([names.length, new Set(names).size]).toEqual(isComplete ? [count, count] : [250, 250])
})

test('records without IDs are all read, even if they look the same in the requested field', async () => {
  const { runQuery } = createServer({ key: '', ignores: ['returnIdsOnly'] })
  const pages = readRecords(runQuery, { where: '1=1', outFields: 'KIND' }, () => modern)
  let size = 0
  for await (const { features } of pages) size += features!.length
  expect(size).toBe(count)
})

const readAll = async (
  runQuery: (query: Query) => Promise<QueryResponse>,
  info: LayerInfo,
  where = '1=1',
) => {
  const pages = readRecords(runQuery, { where }, () => info)
  let next = await pages.next()
  while (!next.done) next = await pages.next()
  return next.value
}

test('complete responses cause no further requests, and partial ones as few as possible', async () => {
  const few = createServer({ limit: 3000, reportsMore: true })
  expect(await readAll(few.runQuery, { ...modern, maxRecordCount: 4000 }, 'ID >= 2755')).toBe(true)
  expect(few.sentQueries).toHaveLength(1)
  const many = createServer({ reportsMore: true })
  await readAll(many.runQuery, modern)
  // The first response, the IDs, and the remaining records by ID.
  expect(many.sentQueries).toHaveLength(2 + 11)
})

test('if one page fails, reading fails, even if earlier pages succeeded', async () => {
  const { runQuery, sentQueries } = createServer({ info: old })
  const failing = async (query: Query) => {
    if (sentQueries.length === 5) throw new Error('The database is down.')
    return runQuery(query)
  }
  await expect(readAll(failing, old)).rejects.toThrow('is down')
})
