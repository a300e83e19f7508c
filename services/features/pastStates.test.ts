import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import EmbeddedDatabase from '../database/EmbeddedDatabase'
import { coded, globalId, integer, objectId, text, tracking, trackingFields } from '../database/fields'
import prepare from '../database/prepare'
import prepareEmptyDatabase from '../database/prepareEmptyDatabase'
import type { Context } from '../Endpoints'
import type { LayerCall } from '../layers/layerOperation'
import { readSettings } from '../settings'
import { createLocalStores } from '../stores/Stores'
import applyEdits from './applyEdits'

const folder = mkdtempSync(join(tmpdir(), 'past-states-'))
let database: EmbeddedDatabase
let context: Context
// The names `path` and `record` also have a meaning in the statements that write records.
const table = {
  name: 'path',
  fields: [
    ...[objectId, globalId, text('KIND', 'Kind'), text('CARE', 'Care'), integer('SIZE', 'Size')],
    integer('record', 'Record'),
    ...trackingFields,
  ],
  tracking,
  // An earlier version allowed a lawn's care for flower beds.
  records: () =>
    ['flowers', 'lawn', 'flowers'].map((KIND) => ({ attributes: { KIND, CARE: 'short', SIZE: 1 } })),
}
const care = { lawn: { short: 'Short' }, flowers: { summer: 'Each summer' } }
const layer = {
  ...{ id: 0, name: 'Beds', type: 'Table' as const, table: table.name, fields: table.fields },
  typeIdField: 'KIND',
  tracking,
  types: Object.entries(care).map(([id, values]) => ({
    ...{ id, name: id, templates: [] },
    domains: { CARE: coded(id, values) },
  })),
}
const service = { name: 'Beds', kinds: ['FeatureServer'], editable: true, layers: [layer] }

beforeAll(async () => {
  cpSync(await prepareEmptyDatabase(), join(folder, 'database'), { recursive: true })
  database = new EmbeddedDatabase(join(folder, 'database'))
  await prepare(database, [table], () => {})
  const stores = await createLocalStores(folder)
  context = { database, stores, settings: readSettings(null), catalog: { services: [service] } } as never
})
afterAll(async () => {
  await database.close()
  rmSync(folder, { recursive: true, force: true })
})

/** Returns "saved" or the reason for failure for each record. */
async function edit(
  parameters: Record<string, unknown>,
  user: string | null = null,
): Promise<(string | undefined)[]> {
  const texts = Object.entries(parameters).map(([name, value]) => [name, JSON.stringify(value)])
  const call = { service, layer, user, parameters: Object.fromEntries(texts) }
  const lists = await applyEdits(context, call as unknown as LayerCall)
  return Object.values(lists)
    .flat()
    .map(({ success, error }) => (success ? 'saved' : error?.message))
}
const change = (OBJECTID: number, values: object) =>
  edit({ updates: [{ attributes: { OBJECTID, ...values } }] })
const read = (id: number) =>
  database.query<Record<string, unknown>>(
    'SELECT "OBJECTID", "GLOBALID", "KIND", "CARE", xmin::text AS stamp FROM path WHERE "OBJECTID" = $1',
    [id],
  )

test('the values of a record are checked together, and values that it had before are allowed', async () => {
  const forbidden = `"Care" can't be "short"`
  for (const [values, expected] of [
    [{ KIND: 'flowers' }, `${forbidden}.`],
    [{ KIND: 'flowers', CARE: null }, 'saved'],
    [{ CARE: 'short' }, `${forbidden}.`],
    [{ KIND: 'lawn', CARE: 'short' }, 'saved'],
    [{ record: 7 }, 'saved'],
  ] as const)
    expect(await change(2, values), JSON.stringify(values)).toEqual([expected])

  // A record with values that can no longer be entered.
  const outdated = { KIND: 'flowers', CARE: 'short' }
  expect(await change(1, { ...outdated, SIZE: 2 })).toEqual(['saved'])
  expect(await edit({ adds: [{ attributes: outdated }] })).toEqual([`${forbidden}.`])
  const splitEdit = { adds: [{ attributes: outdated }], updates: [{ attributes: { OBJECTID: 1, SIZE: 1 } }] }
  expect(await edit(splitEdit)).toEqual(['saved', 'saved'])
  expect(await change(1, { CARE: 'summer' })).toEqual(['saved'])
  expect(await change(1, { CARE: 'short' })).toEqual(['saved'])
  expect(await change(1, { CARE: 'meadow' })).toEqual([`"Care" can't be "meadow".`])
})

test('a deleted record comes back as it was, with its IDs', async () => {
  const [{ stamp: _, OBJECTID, ...attributes }] = await read(3)
  const readCreation = () =>
    database.query('SELECT "CREATED_BY", "CREATED_ON" FROM path WHERE "OBJECTID" = 3')
  await database.query(`UPDATE path SET "CREATED_BY" = 'Ada', "CREATED_ON" = '2020-02-29 12:30:00.5'`)
  const first = await readCreation()
  for (let round = 0; round < 2; round++) {
    expect(await edit({ deletes: [OBJECTID] }, 'Bea')).toEqual(['saved'])
    const adds = [{ attributes: { KIND: 'lawn' } }, { attributes }]
    expect(await edit({ adds, useGlobalIds: true }, 'Bea')).toEqual(['saved', 'saved'])
    expect(await read(3)).toMatchObject([{ OBJECTID, ...attributes }])
    expect(await readCreation()).toEqual(first)
  }
  // If records belong to their creators, nobody else can restore them.
  await edit({ deletes: [OBJECTID] })
  Object.assign(service, { ownRecords: true })
  const restored = { adds: [{ attributes }], useGlobalIds: true }
  expect(await edit(restored, 'Bea')).toEqual(['Only the creator of record 3 can change it.'])
  expect(await edit(restored, 'ada')).toEqual(['saved'])
  Object.assign(service, { ownRecords: false })
})

test('if several users edit the same version of a record, only one succeeds, and the others get an error', async () => {
  const [{ stamp }] = await read(2)
  const stamps = { 2: stamp }
  const write = (SIZE: number) => edit({ updates: [{ attributes: { OBJECTID: 2, SIZE } }], stamps })
  const conflict = 'Someone else has changed this record in the meantime.'
  const results = await Promise.all([write(5), write(6), edit({ deletes: [2], stamps }), write(7)])
  expect(results.flat().sort()).toEqual([conflict, conflict, conflict, 'saved'])
  await edit({ deletes: [2] })
  expect(await write(8)).toEqual([conflict])
  // Without a stamp for a deleted record, the error says that it doesn't exist, whatever else is in the edit.
  const [seen] = await read(1)
  const updates = [1, 2].map((OBJECTID) => ({ attributes: { OBJECTID, SIZE: 9 } }))
  const rolledBack = 'Not saved because another record in the same edit failed.'
  expect(await edit({ updates, stamps: { 1: seen.stamp } })).toEqual([rolledBack, 'There is no record 2.'])
})
