import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ServiceEntry } from '../catalog/types'
import EmbeddedDatabase from '../database/EmbeddedDatabase'
import { integer, objectId } from '../database/fields'
import prepare from '../database/prepare'
import prepareEmptyDatabase from '../database/prepareEmptyDatabase'
import queryRelatedRecords from './queryRelatedRecords'

test('related records are found and sorted, whatever the names of their columns', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'related-records-'))
  cpSync(await prepareEmptyDatabase(), folder, { recursive: true })
  const database = new EmbeddedDatabase(folder)
  const fields = [objectId, integer('origin', 'Origin'), integer('total', 'Total')]
  const records = () => [2, 10, 1].map((total) => ({ attributes: { origin: 1, total } }))
  const relationships = [{ id: 0, relatedTableId: 0, keyField: 'origin', relatedKeyField: 'origin' }]
  const layer = { id: 0, name: 'Stops', type: 'Table', table: 'stops', fields, relationships }
  const service = { name: 'Stops', layers: [layer] } as unknown as ServiceEntry
  try {
    await prepare(database, [{ name: 'stops', fields, records }], () => {})
    const parameters = { objectIds: '1', relationshipId: '0', orderByFields: 'total DESC' }
    const response = await queryRelatedRecords(database, service, service.layers[0], parameters)
    expect(String(response).match(/"total":\d+/g)).toEqual(['"total":10', '"total":2', '"total":1'])
  } finally {
    await database.close()
    rmSync(folder, { recursive: true, force: true })
  }
})
