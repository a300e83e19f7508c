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
import ownDatabase from '../../../tests/ownDatabase'
import type Database from '../../database/Database'
import EmbeddedDatabase from '../../database/EmbeddedDatabase'
import { openServer } from '../../database/openDatabase'
import preparePlain from '../../database/preparePlain'
import compileFilter from '../../streams/Filter'
import type Stream from '../../streams/Stream'

const server = process.env.DATABASE_URL
const folder = mkdtempSync(join(tmpdir(), 'clauses-'))
let own: Awaited<ReturnType<typeof ownDatabase>> | undefined
let database: Database

beforeAll(async () => {
  own = server ? await ownDatabase(server) : undefined
  if (!own) cpSync(await preparePlain(), folder, { recursive: true })
  database = own ? await openServer(own.address, []) : new EmbeddedDatabase(folder)
})
afterAll(async () => {
  await database?.close()
  await own?.remove()
  rmSync(folder, { recursive: true })
})

const observations = records.map((attributes) => ({
  geometry: { x: 0, y: 0, spatialReference: { wkid: 4326 as const } },
  attributes,
}))

async function find(where: string): Promise<string> {
  const stream = { fields, geometryType: 'corvaneGeometryPoint' } as unknown as Stream
  const pick = await compileFilter(database, stream, { where, geometry: null })
  const found = pick ? await pick(observations) : observations
  return found.map(({ attributes }) => attributes.ID).join('')
}

// The page is tested with the same cases.
test.each([...clauses, ...typedClauses])('%s finds %s', async (clause, found) => {
  expect(await find(clause)).toBe(found)
})

test.each([...refused, ...refusedByTypes])('$0 is refused', async (clause) => {
  await expect(find(clause)).rejects.toMatchObject({ code: 400 })
})
