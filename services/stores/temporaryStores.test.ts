import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import createTestDatabase from '../../tests/createTestDatabase'
import { openServer } from '../database/openDatabase'
import MemoryStore from './MemoryStore'
import type Store from './Store'
import type { StoredFile } from './Store'
import TableStore, { createTableStatements } from './TableStore'

const kilobyte = 1024
const limits = { size: 1000 * kilobyte, age: 3_600_000 }

/** Stores files by name, with their sizes in kilobytes. */
async function storeFiles(store: Store<StoredFile>, visitor: string, files: Record<string, number>) {
  for (const [name, size] of Object.entries(files))
    await store.put({ [name]: { data: Buffer.alloc(size * kilobyte), visitor } })
}

async function findStored(store: Store<StoredFile>, ...names: string[]) {
  const files = await Promise.all(names.map((name) => store.get(name)))
  return names.filter((_, index) => files[index])
}

async function expectFairness(open: () => Store<StoredFile>) {
  const store = open()
  await storeFiles(store, 'anna', { plan: 100, table: 8 / kilobyte })
  // Neither many small files nor a few large ones displace those of other visitors.
  await storeFiles(
    store,
    'mallory',
    Object.fromEntries(Array.from({ length: 101 }, (_, i) => [`tiny${i}`, 0])),
  )
  await storeFiles(store, 'mallory', { first: 300, second: 300, third: 300 })
  await storeFiles(open(), 'boris', { late: 200 })
  expect(
    await findStored(store, 'plan', 'table', 'tiny0', 'tiny100', 'first', 'second', 'third', 'late'),
  ).toEqual([...['plan', 'table', 'second', 'third', 'late']])
}

test('visitors who store a lot in memory only displace their own files', async () => {
  const store = new MemoryStore(limits)
  await expectFairness(() => store)
  await expect(storeFiles(store, 'anna', { huge: 1001 })).rejects.toThrow('too large')
  expect(await findStored(store, 'late')).toEqual(['late'])
  const shortLived = new MemoryStore({ ...limits, age: 30 })
  await storeFiles(shortLived, 'anna', { plan: 1 })
  await wait(40)
  expect(await findStored(shortLived, 'plan')).toEqual([])
})

test.runIf(process.env.DATABASE_URL)(
  'visitors who store a lot in a shared database only displace their own files',
  async () => {
    const testDatabase = await createTestDatabase(process.env.DATABASE_URL!)
    const database = await openServer(testDatabase.url, [])
    try {
      await database.transaction(createTableStatements('shelf', true))
      await expectFairness(() => new TableStore(database, 'shelf', limits))
    } finally {
      await database.close()
      await testDatabase.remove()
    }
  },
)
