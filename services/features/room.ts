import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type { Context } from '../Endpoints'
import type { LayerCall } from '../layers/layerOperation'
import ServiceFault from '../ServiceFault'

const megabyte = 1e6
/** The bytes that even the smallest file takes on the disk. */
const leastFile = 4096
/** The bytes of a record without its values. */
const leastRecord = 28
/** The bytes of a table that are read to estimate the size of its records. */
const sample = 2 * megabyte

/**
 * Throws if there is no more room for data from users without an account. Nobody would know who was filling the disk.
 */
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
  // Tables can reuse the space of deleted records after a vacuum.
  for (const name of names) await database.query(`VACUUM (SKIP_LOCKED) ${name}`)
  if (await fits(tables.map(([name, layer]) => sizeOf(name, layer)))) return
  throw new ServiceFault(403, 'There is no more space for data added without signing in.')
}

/** Estimates the bytes of a layer's records from some of its table's pages. */
function sizeOf(table: string, { fields = [], geometryType }: LayerEntry): string {
  const columns = [...fields.map(({ name }) => name), ...(geometryType ? ['shape'] : [])].map(quote)
  const record = [leastRecord, ...columns.map((column) => `coalesce(pg_column_size(${column}), 0)`)].join(
    ' + ',
  )
  const share = `least(1, ${sample} / greatest(pg_relation_size('${table}'), 1)::float8)`
  return `(SELECT coalesce(sum(${record}), 0) / ${share}
    FROM ${table} TABLESAMPLE SYSTEM (100 * ${share}) REPEATABLE (0))`
}

/** Throws if a file is too large, or if its record already has too many attachments. */
export async function needRoomForFile(context: Context, call: LayerCall, size: number, others: number) {
  const { megabytesOfAttachment, attachmentsOfRecord } = context.settings.limits
  if (size > megabytesOfAttachment * megabyte)
    throw new ServiceFault(413, `Attachments can have up to ${megabytesOfAttachment} MB.`)
  if (others >= attachmentsOfRecord)
    throw new ServiceFault(403, `A record can have up to ${attachmentsOfRecord} attachments.`)
  await needRoom(context, call.user, size)
}
