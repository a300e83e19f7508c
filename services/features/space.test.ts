import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import EmbeddedDatabase from '../database/EmbeddedDatabase'
import { objectId, text } from '../database/fields'
import prepare from '../database/prepare'
import prepareEmptyDatabase from '../database/prepareEmptyDatabase'
import type { Context } from '../Endpoints'
import type { LayerCall } from '../layers/layerOperation'
import { readSettings } from '../settings'
import { createLocalStores } from '../stores/Stores'
import applyEdits from './applyEdits'
import { addAttachment, updateAttachment } from './attachments'

test('attachments and everything added without an account have limits, so that nobody can fill the disk', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'room-'))
  cpSync(await prepareEmptyDatabase(), join(folder, 'database'), { recursive: true })
  const database = new EmbeddedDatabase(join(folder, 'database'))
  try {
    const table = {
      name: 'lamps',
      fields: [objectId, text('NAME', 'Name')],
      records: () => [{ attributes: { NAME: 'one' } }],
    }
    await prepare(database, [table], () => {})
    const layer = {
      id: 0,
      name: 'Lamps',
      type: 'Table',
      table: 'lamps',
      fields: table.fields,
      hasAttachments: true,
    }
    const service = { name: 'Lamps', kinds: ['FeatureServer'], editable: true, layers: [layer] }
    const limits = { megabytesOfAttachment: 0.5, attachmentsOfRecord: 3, megabytesWithoutAccount: 1 }
    const settings = { ...readSettings(null), limits }
    const stores = await createLocalStores(folder)
    const context = { database, stores, settings, catalog: { services: [service] } } as unknown as Context
    const createCall = (user: string | null, parameters: object, size = 0) => {
      const uploads = [{ field: 'attachment', data: Buffer.alloc(size) }]
      const request = { params: { objectId: '1' }, uploads }
      return { service, layer, user, parameters, request } as unknown as LayerCall
    }
    const edit = (user: string | null, parameters: object) =>
      applyEdits(context, createCall(user, parameters))
    const attach = (user: string | null, size: number) => addAttachment(context, createCall(user, {}, size))
    const adds = JSON.stringify([{ attributes: { NAME: 'two' } }])

    await edit(null, { adds })
    await expect(attach('publisher', 500_001)).rejects.toMatchObject({ code: 413 })
    await attach(null, 400_000)
    await attach(null, 400_000)
    await expect(attach(null, 400_000)).rejects.toMatchObject({ code: 403 })
    const results = await Promise.allSettled([1, 2, 3].map(() => attach('publisher', 400_000)))
    expect(results.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected', 'rejected'])
    await expect(attach('publisher', 1)).rejects.toThrow('up to 3 attachments')

    const larger = createCall(null, { attachmentId: '1' }, 500_000)
    await expect(updateAttachment(context, larger)).rejects.toMatchObject({ code: 403 })
    limits.megabytesWithoutAccount = 0.5
    await expect(edit(null, { adds })).rejects.toMatchObject({ code: 403 })
    await edit('publisher', { adds })
    // Deleting something makes room.
    expect(await edit(null, { deletes: '1' })).toMatchObject({ deleteResults: [{ success: true }] })
    const many = Array(10_000).fill({ attributes: { NAME: 'x'.repeat(50) } })
    const { addResults } = await edit(null, { adds: JSON.stringify(many) })
    await expect(edit(null, { adds })).rejects.toMatchObject({ code: 403 })
    await edit(null, { deletes: String(addResults.map(({ objectId }) => objectId)) })
    await edit(null, { adds })
  } finally {
    await database.close()
    rmSync(folder, { recursive: true, force: true })
  }
})
