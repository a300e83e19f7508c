import { expect, test } from 'vitest'
import readRecords, { type Described } from './readRecords'
import type { Answer, Question } from './ways'

const count = 3000

interface Server {
  described?: Described
  limit?: number
  /** Whether the server reports that there are more records. */
  marks?: boolean
  key?: string
  /** Parameters that the server ignores. */
  lacks?: string[]
  /** Parameters that the server refuses. */
  refuses?: string[]
}

/** Imitates servers of different versions and kinds. Each has `count` records. */
function serverOf({ limit = 250, marks, key = 'OBJECTID', lacks = [], refuses = [] }: Server) {
  const asked: Question[] = []
  const ask = async (given: Question): Promise<Answer> => {
    asked.push(given)
    if (refuses.some((name) => name in given)) throw Object.assign(new Error('No.'), { code: 400 })
    const question = Object.fromEntries(Object.entries(given).filter(([name]) => !lacks.includes(name)))
    const { where = '', objectIds, resultOffset = 0, resultRecordCount = limit } = question
    const [, from = 0] = / >= (\d+)/.exec(String(where)) ?? []
    const [, to = Infinity] = / < (\d+)/.exec(String(where)) ?? []
    const listed = / = /.test(String(where)) && String(where).match(/\d+/g)!.map(Number)
    const ids = ((objectIds ?? (listed || undefined)) as number[] | undefined) ?? all
    const found = ids.filter((id) => id >= Number(from) && id < Number(to))
    if (question['returnIdsOnly']) return { objectIds: found }
    if (question['returnCountOnly']) return { count: found.length }
    const start = Number(resultOffset)
    const end = start + Math.min(limit, Number(resultRecordCount))
    return {
      ...(key && { objectIdFieldName: 'OBJECTID' }),
      ...(marks && found.length > end && { exceededTransferLimit: true }),
      features: found.slice(start, end).map((id) => ({
        attributes:
          question['outFields'] === 'KIND' ? { KIND: 'Oak' } : { ...(key && { [key]: id }), NAME: `${id}` },
      })),
    }
  }
  return { ask, asked }
}

// The IDs, not in order.
const all = Array.from({ length: count }, (_, index) => ((index * 7) % count) + 1)
const modern: Described = {
  currentVersion: 10.5,
  maxRecordCount: 250,
  advancedQueryCapabilities: { supportsPagination: true },
}
const old: Described = { currentVersion: 10, maxRecordCount: 250 }
const lonely = ['returnIdsOnly', 'returnCountOnly', 'resultOffset']

test.each<[string, Server, isWhole?: boolean]>([
  ['a modern server', { described: modern, marks: true }],
  ['an old server with a known limit', { described: old }],
  ['a server without a description', { limit: 237 }],
  ['a server that returns fewer records than its limit', { described: { ...old, maxRecordCount: 1000 } }],
  ['a server that ignores requests for IDs', { described: old, lacks: ['returnIdsOnly'] }],
  ['a server that refuses requests for IDs', { described: old, refuses: ['returnIdsOnly'] }],
  [
    'a server with paging, but without a list of IDs',
    { described: modern, marks: true, refuses: ['returnIdsOnly'] },
  ],
  ['a server that wrongly claims to support paging', { described: modern, lacks: lonely }],
  ['a server that refuses lists of IDs', { described: old, refuses: ['objectIds'] }],
  ['an old server that returns only records', { described: old, lacks: lonely }],
  ['records without IDs', { described: old, key: '' }],
  ['pages of records without IDs', { described: modern, key: '', lacks: ['returnIdsOnly'] }],
  ['records without IDs on a server without paging', { described: old, key: '', lacks: lonely }, false],
  [
    'records without IDs, but with a total',
    { described: old, key: '', lacks: ['returnIdsOnly', 'resultOffset'] },
    false,
  ],
])('all records are read, or the rest is reported missing: %s', async (_, server, isWhole = true) => {
  const { ask } = serverOf(server)
  const pages = readRecords(ask, { where: '1=1', outFields: '*' }, () => server.described ?? {})
  const names: unknown[] = []
  let next = await pages.next()
  for (; !next.done; next = await pages.next())
    for (const { attributes } of next.value.features!) names.push(attributes!['NAME'])
  expect(next.value).toBe(isWhole)
  expect([names.length, new Set(names).size]).toEqual(isWhole ? [count, count] : [250, 250])
})

test('records without IDs are all read, even if they look the same in the requested field', async () => {
  const { ask } = serverOf({ key: '', lacks: ['returnIdsOnly'] })
  const pages = readRecords(ask, { where: '1=1', outFields: 'KIND' }, () => modern)
  let size = 0
  for await (const { features } of pages) size += features!.length
  expect(size).toBe(count)
})

const readAll = async (ask: (question: Question) => Promise<Answer>, described: Described, where = '1=1') => {
  const pages = readRecords(ask, { where }, () => described)
  let next = await pages.next()
  while (!next.done) next = await pages.next()
  return next.value
}

test('complete responses cause no further requests, and partial ones as few as possible', async () => {
  const few = serverOf({ limit: 3000, marks: true })
  expect(await readAll(few.ask, { ...modern, maxRecordCount: 4000 }, 'ID >= 2755')).toBe(true)
  expect(few.asked).toHaveLength(1)
  const many = serverOf({ marks: true })
  await readAll(many.ask, modern)
  // The first response, the IDs, and the remaining records by ID.
  expect(many.asked).toHaveLength(2 + 11)
})

test('if one page fails, the reading fails, even if other pages came before it', async () => {
  const { ask, asked } = serverOf({ described: old })
  const failing = async (question: Question) => {
    if (asked.length === 5) throw new Error('The database rests.')
    return ask(question)
  }
  await expect(readAll(failing, old)).rejects.toThrow('rests')
})
