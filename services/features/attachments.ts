import { randomUUID } from 'node:crypto'
import { quote } from '../database/columns'
import type { Context } from '../Endpoints'
import type { LayerCall } from '../layers/layerOperation'
import { readIds } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import drawPortrait from './drawPortrait'
import { requireSpaceForFile } from './space'
import { markEdited } from './writeRecord'

interface Attachment extends Record<string, unknown> {
  id: number
  name: string
  type: string
  size: number
  file: string
}

const hour = 3_600_000

/** The files of the oldest attachments are named after their IDs. */
const fileColumn = 'coalesce(file, id::text) AS file'

function filesOf({ stores }: Context) {
  return stores.archive('attachments')
}

export async function listAttachments(context: Context, call: LayerCall) {
  const rows = await findAttachments(context, call)
  return {
    attachmentInfos: rows.map(({ id, name, type, size }) => ({ id, name, contentType: type, size })),
  }
}

/**
 * The types of files that browsers can show directly. Anything else could act in the application's name, so it is
 * downloaded instead. The sender of a file also determines its type.
 */
const inlineTypes = new RegExp(
  `^(${[
    'image/(png|jpeg|gif|webp|bmp|tiff)',
    'application/pdf',
    'text/plain',
    'audio/(mpeg|mp3|mp4|m4a|x-m4a|aac|ogg|opus|webm|wav|wave|x-wav|flac|x-flac|amr|3gpp)',
    'video/(mp4|x-m4v|webm|ogg|quicktime|mpeg|3gpp|3gpp2|x-matroska|x-msvideo|x-ms-wmv)',
  ].join('|')})$`,
  'i',
)

export async function sendAttachment(context: Context, call: LayerCall) {
  const { attachment } = call.request.params as { attachment: string }
  const { found, content } = await openFile(context, call, readIds(attachment, 'attachment'))
  const disposition = inlineTypes.test(found.type) ? 'inline' : 'attachment'
  return call.reply
    .type(inlineTypes.test(found.type) ? found.type : 'application/octet-stream')
    .header('content-disposition', `${disposition}; filename*=UTF-8''${encodeURIComponent(found.name)}`)
    .header('content-length', found.size)
    .header('x-content-type-options', 'nosniff')
    .send(content)
}

/** Opens the file of an attachment. Tries again if someone has replaced the attachment since its record was read. */
async function openFile(context: Context, call: LayerCall, ids: number[], tries = 5) {
  const [found] = await findAttachments(context, call, ids)
  if (!found) throw new ServiceFault(404, 'The attachment doesn’t exist.')
  const content = await filesOf(context).open(found.file)
  if (content) return { found, content }
  if (tries > 1) return openFile(context, call, ids, tries - 1)
  throw new ServiceFault(404, "The attachment's file is missing.")
}

export async function addAttachment(context: Context, call: LayerCall) {
  const { layer } = call
  const objectId = objectIdOf(call)
  const upload = uploadOf(call)
  const checkSpace = async () =>
    requireSpaceForFile(context, call, upload.data.length, (await findAttachments(context, call)).length)
  await checkSpace()
  const row = await storeUpload(context, call, upload, async (values) => {
    const record = `FROM ${quote(layer.table!)} WHERE "OBJECTID" = `
    const [, rows] = await context.database.transaction([
      // Lock the record, so that attachments added at the same time count each other.
      { text: `SELECT "OBJECTID" ${record} $1::int FOR UPDATE`, parameters: [objectId] },
      {
        text: `INSERT INTO attachments (name, type, size, file, sender, layer, object_id)
          SELECT $1::text, $2::text, $3::int, $4::text, $5::text, $6::text, "OBJECTID" ${record} $7::int
            AND (SELECT count(*) FROM attachments WHERE layer = $6::text AND object_id = $7::int) < $8::int
          RETURNING id`,
        parameters: [...values, layer.table, objectId, context.settings.limits.attachmentsOfRecord],
      },
      markEdited(layer),
    ])
    return rows as { id: number }[]
  })
  if (row) return { addAttachmentResult: { objectId: row.id, globalId: null, success: true } }
  await checkSpace()
  throw new ServiceFault(404, `There is no record ${objectId}.`)
}

export async function updateAttachment(context: Context, call: LayerCall) {
  const [id] = readIds(call.parameters.attachmentId, 'attachmentId')
  const objectId = objectIdOf(call)
  const upload = uploadOf(call)
  await requireSpaceForFile(context, call, upload.data.length, 0)
  const replaced = await storeUpload(context, call, upload, (values) =>
    context.database.query<{ file: string }>(
      `UPDATE attachments SET name = $1, type = $2, size = $3::int, file = $4, sender = $5
      FROM (SELECT id AS old_id, coalesce(file, id::text) AS old_file FROM attachments) AS old
      WHERE id = old_id AND id = $6::int AND layer = $7 AND object_id = $8::int RETURNING old_file AS file`,
      [...values, id ?? null, call.layer.table, objectId],
    ),
  )
  if (!replaced) throw new ServiceFault(404, 'The attachment doesn’t exist.')
  await removeFiles(context, [replaced])
  return { updateAttachmentResult: { objectId: id, globalId: null, success: true } }
}

export async function deleteAttachments(context: Context, call: LayerCall) {
  const ids = readIds(call.parameters.attachmentIds, 'attachmentIds')
  const removed = await context.database.query<{ id: number; file: string }>(
    `DELETE FROM attachments WHERE layer = $1 AND object_id = $2 AND id = ANY($3::int[]) RETURNING id, ${fileColumn}`,
    [call.layer.table, objectIdOf(call), ids],
  )
  await removeFiles(context, removed)
  const removedIds = new Set(removed.map(({ id }) => id))
  return {
    deleteAttachmentResults: ids.map((id) => ({
      objectId: id,
      globalId: null,
      success: removedIds.has(id),
      ...(!removedIds.has(id) && {
        error: { code: 404, message: 'The attachment doesn’t exist.', details: [] },
      }),
    })),
  }
}

/** Tables whose records name people. Each gets a row in `prepared` once its portraits have been added. */
const portraitSources = {
  portraits: ['meetings', 'MEMBER'],
  'portraits of doctors': ['clinics', 'DOCTOR'],
  'portraits of teachers': ['schools', 'HEAD'],
}

/** Adds portraits to some people's records. This happens only once, so that deleted ones don't come back. */
export async function addPortraits(context: Context) {
  const { database } = context
  for (const [index, [key, [layer, field]]] of Object.entries(portraitSources).entries()) {
    const done = await database.query('SELECT name FROM prepared WHERE name = $1', [key])
    if (done.length) continue
    const people = await database.query<{ id: number; name: string }>(
      `SELECT "OBJECTID" AS id, ${quote(field)} AS name FROM ${quote(layer)}`,
    )
    const files: Record<string, { data: Buffer }> = {}
    const statements = people.map(({ id, name }) => {
      const file = randomUUID()
      const data = drawPortrait(id + index * 100)
      files[file] = { data }
      return {
        text: 'INSERT INTO attachments (name, type, size, file, layer, object_id) VALUES ($1, $2, $3, $4, $5, $6)',
        parameters: [`${name}.jpg`, 'image/jpeg', data.length, file, layer, id],
      }
    })
    await filesOf(context).put(files)
    // Use one transaction. Otherwise, an interrupted start would add some of them again.
    await database.transaction([
      ...statements,
      { text: "INSERT INTO prepared VALUES ($1, '', true) ON CONFLICT DO NOTHING", parameters: [key] },
    ])
  }
}

/** Deletes the attachments of deleted records. */
export async function cleanUpAttachments(context: Context, table: string, objectIds: number[]) {
  const removed = await context.database.query<{ file: string }>(
    `DELETE FROM attachments WHERE layer = $1 AND object_id = ANY($2::int[]) RETURNING ${fileColumn}`,
    [table, objectIds],
  )
  await removeFiles(context, removed)
}

/** Deletes files without an attachment, left by a server that stopped during an upload. */
export async function removeLeftovers(context: Context) {
  const files = await filesOf(context).list()
  if (!files.size) return
  const rows = await context.database.query<{ file: string }>(`SELECT ${fileColumn} FROM attachments`)
  const usedFiles = new Set(rows.map(({ file }) => file))
  // A recent file may belong to an upload in another process.
  const leftovers = [...files].filter(([file, since]) => !usedFiles.has(file) && Date.now() - since > hour)
  await removeFiles(
    context,
    leftovers.map(([file]) => ({ file })),
  )
}

async function removeFiles(context: Context, files: { file: string }[]) {
  if (files.length) await filesOf(context).delete(files.map(({ file }) => file))
}

function findAttachments({ database }: Context, call: LayerCall, ids?: number[]): Promise<Attachment[]> {
  return database.query<Attachment>(
    `SELECT id, name, type, size, ${fileColumn} FROM attachments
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

/**
 * Writes the file under a unique name. Then the attachment's record changes in one step, so that its name and content
 * always match. If no record refers to the file, it is deleted.
 */
async function storeUpload<T extends Record<string, unknown>>(
  context: Context,
  { user }: LayerCall,
  { name, type, data }: ReturnType<typeof uploadOf>,
  writeRow: (values: unknown[]) => Promise<T[]>,
): Promise<T | undefined> {
  const file = randomUUID()
  let isReferenced = false
  try {
    await filesOf(context).put({ [file]: { data } })
    const [row] = await writeRow([name, type, data.length, file, user])
    isReferenced = !!row
    return row
  } catch (error) {
    // If the connection was lost, the record may exist, so keep the file.
    isReferenced = error instanceof ServiceFault
    throw error
  } finally {
    if (!isReferenced) await removeFiles(context, [{ file }])
  }
}
