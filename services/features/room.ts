import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type { Context } from '../Endpoints'
import type { LayerCall } from '../layers/layerOperation'
import ServiceFault from '../ServiceFault'

const megabyte = 1e6
/** Bytes of the disk that even the smallest file takes. */
const leastFile = 4096
/** Bytes of a record without its values. */
const leastRecord = 28
/** Bytes of a table that are looked at to tell how much its records take. */
const sample = 2 * megabyte

/** Fails once there is no more room for what people without an account add: nobody knows who would fill the disk. */
export async function needRoom({ catalog, database, settings }: Context, user: string | null, size = 0) {
  if (user) return
  const open = catalog.services.filter(({ editable, secured, item }) => editable && !secured && !item)
  const layers = open.flatMap(({ layers }) => layers.filter(({ table }) => table))
  const tables = [...new Map(layers.map((layer) => [quote(layer.table!), layer]))]
  const fits = async (sizes: string[]) => {
    const files = `(SELECT coalesce(sum(size::int8 + ${leastFile}), 0) FROM attachments WHERE sender IS NULL)`
    const [{ taken }] = await database.query<{ taken: number }>(
      `SELECT (${[files, ...sizes].join(' + ')})::float8 AS taken`,
    )
    return taken + size <= settings.limits.megabytesWithoutAccount * megabyte
  }
  const names = [...tables.map(([name]) => name), 'former_records']
  if (await fits(names.map((name) => `pg_table_size('${name}')`))) return
  // Tables keep the room of deleted records for new ones, once they are tidied.
  for (const name of names) await database.query(`VACUUM (SKIP_LOCKED) ${name}`)
  if (await fits(tables.map(([name, layer]) => sizeOf(name, layer)))) return
  throw new ServiceFault(403, 'There is no more space for data added without signing in.')
}

/** The bytes of a layer's records, as far as some of its table's pages tell. */
function sizeOf(table: string, { fields = [], geometryType }: LayerEntry): string {
  const columns = [...fields.map(({ name }) => name), ...(geometryType ? ['shape'] : [])].map(quote)
  const record = [leastRecord, ...columns.map((column) => `coalesce(pg_column_size(${column}), 0)`)].join(
    ' + ',
  )
  const share = `least(1, ${sample} / greatest(pg_relation_size('${table}'), 1)::float8)`
  return `(SELECT coalesce(sum(${record}), 0) / ${share}
    FROM ${table} TABLESAMPLE SYSTEM (100 * ${share}) REPEATABLE (0))`
}

/** Fails for a file that is too large, or one too many of its record. */
export async function needRoomForFile(context: Context, call: LayerCall, size: number, others: number) {
  const { megabytesOfAttachment, attachmentsOfRecord } = context.settings.limits
  if (size > megabytesOfAttachment * megabyte)
    throw new ServiceFault(413, `Attachments can have up to ${megabytesOfAttachment} MB.`)
  if (others >= attachmentsOfRecord)
    throw new ServiceFault(403, `A record can have up to ${attachmentsOfRecord} attachments.`)
  await needRoom(context, call.user, size)
}
