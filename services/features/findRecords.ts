import { quote } from '../database/columns'
import type Database from '../database/Database'
import type { LayerCall } from '../layers/layerOperation'
import ServiceFault from '../ServiceFault'
import portionsOf from '../turns/portionsOf'
import { findForeign, foreign } from './rights'
import { globalIdField } from './writeRecord'

type Found = {
  objectId: number
  globalId: string | null
  /** Its type as it is stored. */
  kind: unknown
}

/** Gives a record by one of these ids, and fails for one that isn't there or that isn't the user's. */
export default async function findRecords(
  database: Database,
  call: LayerCall,
  ids: unknown[],
  areGlobal: boolean,
): Promise<(id: unknown) => Found> {
  const { layer } = call
  const field = globalIdField(layer)
  if (areGlobal && !field) throw new ServiceFault(400, 'The layer has no global ids.')
  const [key, type, form] = areGlobal
    ? [quote(field!.name), 'uuid', /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/]
    : ['"OBJECTID"', 'int8', /^\d{1,18}$/]
  const globalId = field ? `'{' || upper(${quote(field.name)}::text) || '}'` : 'NULL'
  const kind = layer.typeIdField ? quote(layer.typeIdField) : 'NULL'
  const records = new Map<string, Found>()
  const others = new Set<number>()
  for (const some of portionsOf(ids.map(String).filter((id) => form.test(id)))) {
    const rows = await database.query<Found & { key: string }>(
      `SELECT ${key}::text AS key, "OBJECTID" AS "objectId", ${globalId} AS "globalId", ${kind} AS kind
      FROM ${quote(layer.table!)} WHERE ${key} = ANY($1::${type}[])`,
      [some],
    )
    for (const { key, ...record } of rows) records.set(key, record)
    const found = rows.map(({ objectId }) => objectId)
    for (const id of await findForeign(database, call, found)) others.add(id)
  }
  return (id) => {
    const record = records.get(String(id))
    if (!record) throw new ServiceFault(404, `There is no record ${id ?? 'without an id'}.`)
    if (others.has(record.objectId)) throw foreign(record.objectId)
    return record
  }
}
