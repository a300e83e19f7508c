import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import {
  clauses,
  fields,
  records,
  refused,
  refusedByTypes,
  typedClauses,
} from '../../../rules/where/clauses.fixture'
import createTestDatabase from '../../../tests/createTestDatabase'
import type Database from '../../database/Database'
import EmbeddedDatabase from '../../database/EmbeddedDatabase'
import { openServer } from '../../database/openDatabase'
import prepareEmptyDatabase from '../../database/prepareEmptyDatabase'
import compileFilter from '../../streams/Filter'
import type Stream from '../../streams/Stream'

const server = process.env.DATABASE_URL
const folder = mkdtempSync(join(tmpdir(), 'clauses-'))
let testDatabase: Awaited<ReturnType<typeof createTestDatabase>> | undefined
let database: Database

beforeAll(async () => {
  testDatabase = server ? await createTestDatabase(server) : undefined
  if (!testDatabase) cpSync(await prepareEmptyDatabase(), folder, { recursive: true })
  database = testDatabase ? await openServer(testDatabase.url, []) : new EmbeddedDatabase(folder)
})
afterAll(async () => {
  await database?.close()
  await testDatabase?.remove()
  rmSync(folder, { recursive: true })
})

const observations = records.map((attributes) => ({
  geometry: { x: 0, y: 0, spatialReference: { wkid: 4326 as const } },
  attributes,
}))

async function find(where: string): Promise<string> {
  const stream = { fields, geometryType: 'corvaneGeometryPoint' } as unknown as Stream
  const filter = await compileFilter(database, stream, { where, geometry: null })
  const found = filter ? await filter(observations) : observations
  return found.map(({ attributes }) => attributes.ID).join('')
}

// `readWhere.test.ts` tests the page with the same clauses.
test.each([...clauses, ...typedClauses])('%s finds %s', async (clause, found) => {
  expect(await find(clause)).toBe(found)
})

test.each([...refused, ...refusedByTypes])('$0 is refused', async (clause) => {
  await expect(find(clause)).rejects.toMatchObject({ code: 400 })
})
