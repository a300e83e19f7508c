import { quote } from '../database/columns'
import type { Context } from '../Family'
import type { LayerCall } from '../layers/layerOperation'
import ServiceFault from '../ServiceFault'

const megabyte = 1e6
/** Bytes of the disk that even the smallest file takes. */
const leastFile = 4096

/** Fails once there is no more room for what people without an account add: nobody knows who would fill the disk. */
export async function needRoom({ catalog, database, settings }: Context, user: string | null, size = 0) {
  if (user) return
  const open = catalog.services.filter(({ editable, secured, item }) => editable && !secured && !item)
  const tables = new Set(open.flatMap(({ layers }) => layers.flatMap(({ table }) => table ?? [])))
  const [{ taken }] = await database.query<{ taken: number }>(
    `SELECT ((SELECT coalesce(sum(size::int8 + ${leastFile}), 0) FROM attachments WHERE sender IS NULL)
      + (SELECT coalesce(sum(pg_table_size(to_regclass(name))), 0) FROM unnest($1::text[]) AS name))::float8 AS taken`,
    [[...tables].map(quote)],
  )
  if (taken + size > settings.limits.megabytesWithoutAccount * megabyte)
    throw new ServiceFault(403, 'There is no more room for what people without an account add.')
}

/** Fails for a file that is too large, or one too many of its record. */
export async function needRoomForFile(context: Context, call: LayerCall, size: number, others: number) {
  const { megabytesOfAttachment, attachmentsOfRecord } = context.settings.limits
  if (size > megabytesOfAttachment * megabyte)
    throw new ServiceFault(413, `An attachment may have ${megabytesOfAttachment} MB at most.`)
  if (others >= attachmentsOfRecord)
    throw new ServiceFault(403, `A record may have ${attachmentsOfRecord} attachments at most.`)
  await needRoom(context, call.user, size)
}
