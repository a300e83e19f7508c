import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import type { LayerCall } from '../layers/layerOperation'
import ServiceFault from '../ServiceFault'
import batchesOf from '../turns/batchesOf'
import { findRecordsOfOthers, notCreatorFault } from './rights'
import { type Cells, globalIdField, limitedFields, type State } from './writeRecord'

interface FoundRecord {
  objectId: number
  globalId: string | null
  /** Identifies the last change to the record in PostgreSQL. */
  stamp: string
  state: State
  /** Earlier values that its type didn't allow. */
  pastStates: State[]
}

type Row = Pick<FoundRecord, 'objectId' | 'globalId' | 'stamp'> & { key: string; values: unknown[] }

/** Returns a function that finds a record by its ID, and fails for one that only its creator can edit. */
export default async function findRecords(
  database: Database,
  call: LayerCall,
  ids: unknown[],
  areGlobal: boolean,
): Promise<(id: unknown) => FoundRecord | undefined> {
  const { layer } = call
  const field = globalIdField(layer)
  if (areGlobal && !field) throw new ServiceFault(400, 'The layer has no global IDs.')
  const [key, type, pattern] = areGlobal
    ? [quote(field!.name), 'uuid', /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/]
    : ['"OBJECTID"', 'int8', /^\d{1,18}$/]
  const globalId = field ? `'{' || upper(${quote(field.name)}::text) || '}'` : 'NULL'
  const limitedNames = limitedFields(layer).map(({ name }) => name)
  const records = new Map<string, FoundRecord>()
  const idsOfOthers = new Set<number>()
  for (const batch of batchesOf(ids.map(String).filter((id) => pattern.test(id)))) {
    const rows = await database.query<Row & Record<string, unknown>>(
      `SELECT ${key}::text AS key, "OBJECTID" AS "objectId", ${globalId} AS "globalId", xmin::text AS stamp,
        json_build_array(${limitedNames.map(quote).join(', ')}) AS values
      FROM ${quote(layer.table!)} WHERE ${key} = ANY($1::${type}[])`,
      [batch],
    )
    const historyOf = await findHistories(
      database,
      layer,
      rows.flatMap(({ globalId }) => globalId ?? []),
    )
    for (const { key, values, ...record } of rows) {
      const state = Object.fromEntries(limitedNames.map((name, index) => [name, values[index]]))
      records.set(key, { ...record, state, pastStates: historyOf(record.globalId ?? '').states })
    }
    const foundIds = rows.map(({ objectId }) => objectId)
    for (const id of await findRecordsOfOthers(database, call, foundIds)) idsOfOthers.add(id)
  }
  return (id) => {
    const record = records.get(String(id))
    if (record && idsOfOthers.has(record.objectId)) throw notCreatorFault(record.objectId)
    return record
  }
}

/**
 * Returns a function that finds a record's history by global ID: values that its type didn't allow, and what to keep if
 * the record is added again.
 */
export async function findHistories(database: Database, { table }: LayerEntry, globalIds: string[]) {
  const histories = new Map<string, { restored: Cells; states: State[] }>()
  for (const batch of batchesOf(globalIds)) {
    const rows = await database.query<{ key: string; restored: Cells; states: State[] }>(
      `SELECT global_id::text AS key, jsonb_build_object('OBJECTID', max(object_id)) ||
          coalesce((array_agg(created ORDER BY number DESC))[1], '{}') AS restored,
        coalesce(jsonb_agg(state) FILTER (WHERE state IS NOT NULL), '[]') AS states
      FROM former_records WHERE layer = $1 AND global_id = ANY($2::uuid[]) GROUP BY global_id`,
      [table, batch],
    )
    for (const { key, ...record } of rows) histories.set(digitsOf(key), record)
  }
  return (globalId: string) => histories.get(digitsOf(globalId)) ?? { restored: {}, states: [] }
}

/** The digits of a global ID, however it is written. */
export function digitsOf(globalId: string): string {
  return globalId.replace(/[{}-]/g, '').toLowerCase()
}
