import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type { Context } from '../Endpoints'
import type { LayerCall } from '../layers/layerOperation'
import ServiceFault from '../ServiceFault'

const megabyte = 1e6
/** The bytes that even the smallest file takes on the disk. */
const minFileSize = 4096
/** The bytes of a record without its values. */
const recordOverhead = 28
/** The bytes of a table that are read to estimate the size of its records. */
const sampleSize = 2 * megabyte

/**
 * Throws if there is no more room for data from users without an account. Nobody would know who was filling the disk.
 */
export async function requireSpace({ catalog, database, settings }: Context, user: string | null, size = 0) {
  if (user) return
  const publicServices = catalog.services.filter(
    ({ editable, secured, item }) => editable && !secured && !item,
  )
  const layers = publicServices.flatMap(({ layers }) => layers.filter(({ table }) => table))
  const tables = [...new Map(layers.map((layer) => [quote(layer.table!), layer]))]
  const hasSpace = async (sizes: string[]) => {
    const files = `(SELECT coalesce(sum(size::int8 + ${minFileSize}), 0) FROM attachments WHERE sender IS NULL)`
    const [{ used }] = await database.query<{ used: number }>(
      `SELECT (${[files, ...sizes].join(' + ')})::float8 AS used`,
    )
    return used + size <= settings.limits.megabytesWithoutAccount * megabyte
  }
  const names = [...tables.map(([name]) => name), 'former_records']
  if (await hasSpace(names.map((name) => `pg_table_size('${name}')`))) return
  // Tables can reuse the space of deleted records after a vacuum.
  for (const name of names) await database.query(`VACUUM (SKIP_LOCKED) ${name}`)
  if (await hasSpace(tables.map(([name, layer]) => sizeOf(name, layer)))) return
  throw new ServiceFault(403, 'There is no more space for data added without signing in.')
}

/** Estimates the bytes of a layer's records from some of its table's pages. */
function sizeOf(table: string, { fields = [], geometryType }: LayerEntry): string {
  const columns = [...fields.map(({ name }) => name), ...(geometryType ? ['shape'] : [])].map(quote)
  const record = [recordOverhead, ...columns.map((column) => `coalesce(pg_column_size(${column}), 0)`)].join(
    ' + ',
  )
  const fraction = `least(1, ${sampleSize} / greatest(pg_relation_size('${table}'), 1)::float8)`
  return `(SELECT coalesce(sum(${record}), 0) / ${fraction}
    FROM ${table} TABLESAMPLE SYSTEM (100 * ${fraction}) REPEATABLE (0))`
}

/** Throws if a file is too large, or if its record already has too many attachments. */
export async function requireSpaceForFile(
  context: Context,
  call: LayerCall,
  size: number,
  attachmentCount: number,
) {
  const { megabytesOfAttachment, attachmentsOfRecord } = context.settings.limits
  if (size > megabytesOfAttachment * megabyte)
    throw new ServiceFault(413, `Attachments can have up to ${megabytesOfAttachment} MB.`)
  if (attachmentCount >= attachmentsOfRecord)
    throw new ServiceFault(403, `A record can have up to ${attachmentsOfRecord} attachments.`)
  await requireSpace(context, call.user, size)
}
