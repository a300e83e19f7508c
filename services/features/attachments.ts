import { createReadStream } from 'node:fs'
import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { quote } from '../database/columns'
import type { Context } from '../Family'
import type { LayerCall } from '../layers/layerOperation'
import { readIds } from '../layers/parameters'
import ServiceFault from '../ServiceFault'

interface Attachment extends Record<string, unknown> {
  id: number
  name: string
  type: string
  size: number
}

/** Attachments lie beside the database, each in a file that bears its id. */
export function fileOf({ folder }: Context, id: number): string {
  return join(folder, 'attachments', String(id))
}

export async function listAttachments(context: Context, call: LayerCall) {
  const rows = await find(context, call)
  return {
    attachmentInfos: rows.map(({ id, name, type, size }) => ({ id, name, contentType: type, size })),
  }
}

/** What a browser may show by itself; anything else could act in the application's name, so it is saved. */
const harmless =
  /^(image\/(png|jpeg|gif|webp|bmp|tiff)|application\/pdf|text\/plain|(audio|video)\/[\w.+-]+)$/i

export async function sendAttachment(context: Context, call: LayerCall) {
  const { attachment } = call.request.params as { attachment: string }
  const [found] = await find(context, call, [Number(attachment)])
  if (!found) throw new ServiceFault(404, 'There is no such attachment.')
  const way = harmless.test(found.type) ? 'inline' : 'attachment'
  return call.reply
    .type(harmless.test(found.type) ? found.type : 'application/octet-stream')
    .header('content-disposition', `${way}; filename*=UTF-8''${encodeURIComponent(found.name)}`)
    .header('content-length', found.size)
    .header('x-content-type-options', 'nosniff')
    .send(createReadStream(fileOf(context, found.id)))
}

export async function addAttachment(context: Context, call: LayerCall) {
  const { database } = context
  const { layer } = call
  const objectId = objectIdOf(call)
  const file = uploadOf(call)
  const [row] = await database.query<{ id: number }>(
    `INSERT INTO attachments (layer, object_id, name, type, size)
    SELECT $1::text, "OBJECTID", $3::text, $4::text, $5::int FROM ${quote(layer.table!)} WHERE "OBJECTID" = $2::int
    RETURNING id`,
    [layer.table, objectId, file.name, file.type, file.data.length],
  )
  if (!row) throw new ServiceFault(404, `There is no record ${objectId}.`)
  try {
    await store(context, row.id, file.data)
  } catch (error) {
    await database.query('DELETE FROM attachments WHERE id = $1', [row.id])
    throw error
  }
  return { addAttachmentResult: { objectId: row.id, globalId: null, success: true } }
}

export async function updateAttachment(context: Context, call: LayerCall) {
  const [id] = readIds(call.parameters.attachmentId, 'attachmentId')
  const file = uploadOf(call)
  const [found] = await find(context, call, [id])
  if (!found) throw new ServiceFault(404, 'There is no such attachment.')
  await store(context, id, file.data)
  await context.database.query('UPDATE attachments SET name = $2, type = $3, size = $4 WHERE id = $1', [
    id,
    file.name,
    file.type,
    file.data.length,
  ])
  return { updateAttachmentResult: { objectId: id, globalId: null, success: true } }
}

export async function deleteAttachments(context: Context, call: LayerCall) {
  const ids = readIds(call.parameters.attachmentIds, 'attachmentIds')
  const present = new Set((await find(context, call, ids)).map(({ id }) => id))
  await context.database.query('DELETE FROM attachments WHERE id = ANY($1::int[])', [[...present]])
  await Promise.all([...present].map((id) => rm(fileOf(context, id), { force: true })))
  return {
    deleteAttachmentResults: ids.map((id) => ({
      objectId: id,
      globalId: null,
      success: present.has(id),
      ...(!present.has(id) && { error: { code: 404, message: 'There is no such attachment.', details: [] } }),
    })),
  }
}

function find({ database }: Context, call: LayerCall, ids?: number[]): Promise<Attachment[]> {
  return database.query<Attachment>(
    `SELECT id, name, type, size FROM attachments
    WHERE layer = $1 AND object_id = $2 AND ($3::int[] IS NULL OR id = ANY($3::int[])) ORDER BY id`,
    [call.layer.table, objectIdOf(call), ids ?? null],
  )
}

function objectIdOf({ request, layer }: LayerCall): number {
  if (!layer.hasAttachments) throw new ServiceFault(400, 'The layer has no attachments.')
  return readIds((request.params as { objectId: string }).objectId, 'objectId')[0]
}

function uploadOf({ request }: LayerCall) {
  const file = request.uploads.find(({ field }) => field === 'attachment') ?? request.uploads[0]
  if (!file) throw new ServiceFault(400, 'The form has no file in "attachment".')
  return { ...file, name: file.name || 'attachment', type: file.type || 'application/octet-stream' }
}

/** The file is there whole or not at all. */
async function store(context: Context, id: number, data: Buffer) {
  const file = fileOf(context, id)
  await mkdir(join(context.folder, 'attachments'), { recursive: true })
  await writeFile(`${file}.new`, data)
  await rename(`${file}.new`, file)
}
