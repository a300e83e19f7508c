import type { LayerEntry, ServiceEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import { DatabaseError, type Row, type Statement } from '../database/Database'
import faultOf from '../database/faultOf'
import type { Context } from '../Family'
import { readReference } from '../geometry/references'
import type { LayerCall } from '../layers/layerOperation'
import { type Parameters, readIds, readJson } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import Pause from '../turns/Pause'
import { forgetAttachments } from './attachments'
import mend from './mend'
import { findForeign, foreign, need } from './rights'
import { needRoom } from './room'
import { change, deletion, type FeatureJson, globalIdField, insertion, markEdited } from './writeRecord'

interface Result {
  objectId: number | null
  globalId: string | null
  success: boolean
  error?: { code: number; message: string; details: string[] }
}

/** One record to add, change or delete, and what came of it. */
interface Task {
  statement?: Statement
  result: Result
}

/**
 * Changes a layer's records: all or none of them, unless the caller wants to keep those that succeed. Every
 * record that fails tells why.
 */
export default async function applyEdits(context: Context, call: LayerCall) {
  const { service, layer, parameters, user } = call
  const { database } = context
  const all = parameters.rollbackOnFailure?.toLowerCase() !== 'false'
  const useGlobalIds = parameters.useGlobalIds?.toLowerCase() === 'true'
  const adds = readFeatures(parameters, 'adds')
  const updates = readFeatures(parameters, 'updates')
  const deletes = readDeletes(parameters.deletes, useGlobalIds)
  if (adds.length || updates.length) await needRoom(context, user)
  await mend(database, [...adds, ...updates])
  const present = await findRecords(call, database, updates, deletes, useGlobalIds)

  const lists = {
    addResults: await tasksOf(adds, async (feature) => {
      need(call, 'Create')
      const reference = await referenceOf(database, service, feature)
      const globalId = useGlobalIds ? globalIdOf(layer, feature) : undefined
      return { statement: insertion({ layer, feature, reference, user, globalId }) }
    }),
    updateResults: await tasksOf(updates, async (feature) => {
      need(call, 'Update')
      const record = present(useGlobalIds ? globalIdOf(layer, feature) : attributeOf(feature, 'OBJECTID'))
      const reference = await referenceOf(database, service, feature)
      const { objectId, kind } = record
      return { ...record, statement: change({ layer, feature, reference, user, kind }, objectId) }
    }),
    deleteResults: await tasksOf(deletes, async (id) => {
      need(call, 'Delete')
      const record = present(id)
      return { ...record, statement: deletion(layer, record.objectId) }
    }),
  }
  const tasks = Object.values(lists).flat()
  if (all) await runTogether(database, layer, tasks)
  else await runEach(database, layer, tasks)

  const gone = lists.deleteResults
    .filter(({ result }) => result.success)
    .map(({ result }) => result.objectId!)
  if (gone.length) await forgetAttachments(context, layer.table!, gone)
  return Object.fromEntries(
    Object.entries(lists).map(([name, list]) => [name, list.map(({ result }) => result)]),
  )
}

async function runTogether(database: Database, layer: LayerEntry, tasks: Task[]) {
  const failed = tasks.some(({ result }) => result.error)
  if (failed) return takeBack(tasks)
  if (!tasks.length) return
  try {
    const rows = await database.transaction([...tasks.map(({ statement }) => statement!), markEdited(layer)])
    for (const [index, task] of tasks.entries()) succeed(task, rows[index][0])
  } catch (error) {
    const task = error instanceof DatabaseError && tasks[error.statement]
    if (!task) throw error
    fail(task, error)
    takeBack(tasks)
  }
}

async function runEach(database: Database, layer: LayerEntry, tasks: Task[]) {
  for (const [index, task] of tasks.entries()) {
    if (!task.statement) continue
    try {
      const [[row]] = await database.transaction([task.statement, markEdited(layer)])
      succeed(task, row)
    } catch (error) {
      // The database is away, but what was saved before stays saved.
      if (error instanceof ServiceFault) return takeBack(tasks.slice(index), error)
      if (!(error instanceof DatabaseError)) throw error
      fail(task, error)
    }
  }
}

const together = new ServiceFault(400, 'Not saved, because another record of the same edit failed.')

function takeBack(tasks: Task[], error = together) {
  for (const task of tasks) if (!task.result.error) fail(task, error)
}

function succeed({ result }: Task, row: Row) {
  result.objectId = Number(row.id)
  result.globalId = (row.global_id as string | undefined) ?? null
  result.success = true
}

function fail({ result }: Task, error: unknown) {
  const fault = error instanceof ServiceFault ? error : faultOf(error)
  const { code, message, details } = fault ?? new ServiceFault(500, (error as Error).message)
  result.error = { code, message, details }
}

async function tasksOf<T>(
  items: T[],
  prepare: (item: T) => Promise<{ statement: Statement; objectId?: number; globalId?: string | null }>,
): Promise<Task[]> {
  const tasks: Task[] = []
  const pause = new Pause()
  for (const item of items) {
    const task: Task = { result: { objectId: null, globalId: null, success: false } }
    tasks.push(task)
    try {
      const { statement, objectId = null, globalId = null } = await prepare(item)
      Object.assign(task.result, { objectId, globalId })
      task.statement = statement
    } catch (error) {
      if (!(error instanceof ServiceFault)) throw error
      fail(task, error)
    }
    if (pause.isDue) await pause.take()
  }
  return tasks
}

function readFeatures(parameters: Parameters, name: 'adds' | 'updates'): FeatureJson[] {
  const text = parameters[name]
  if (!text?.trim()) return []
  const features = readJson<FeatureJson[] | null>(text, name) ?? []
  if (!Array.isArray(features) || !features.every(isFeature)) {
    throw new ServiceFault(400, `The parameter "${name}" must be a list of features.`)
  }
  return features
}

/** A feature has attributes, a place or both. */
function isFeature(value: unknown): value is FeatureJson {
  const parts = isRecord(value) ? [value.attributes, value.geometry].filter((part) => part != null) : []
  return parts.length > 0 && parts.every(isRecord)
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

function readDeletes(text: string | undefined, useGlobalIds: boolean): (string | number)[] {
  if (!text?.trim() || text.trim() === 'null') return []
  if (!useGlobalIds) return readIds(text, 'deletes')
  const list = text.trim().startsWith('[') ? readJson<unknown[]>(text, 'deletes') : text.split(',')
  return list.map((id) => plainId(id))
}

/** Gives the ids of a record by either of them, and fails for one that isn't there or that isn't the user's. */
async function findRecords(
  call: LayerCall,
  database: Database,
  updates: FeatureJson[],
  deletes: (string | number)[],
  useGlobalIds: boolean,
) {
  const { layer } = call
  const field = globalIdField(layer)
  if (useGlobalIds && !field) throw new ServiceFault(400, 'The layer has no global ids.')
  const key = useGlobalIds ? `${quote(field!.name)}::text` : '"OBJECTID"::text'
  const wanted = [
    ...updates.map((feature) =>
      useGlobalIds ? globalIdOf(layer, feature) : attributeOf(feature, 'OBJECTID'),
    ),
    ...deletes,
  ].map(String)
  const kind = layer.typeIdField ? quote(layer.typeIdField) : 'NULL'
  const rows = wanted.length
    ? await database.query<{ key: string; id: number; global_id: string | null; kind: unknown }>(
        `SELECT ${key} AS key, "OBJECTID" AS id, ${field ? `'{' || upper(${quote(field.name)}::text) || '}'` : 'NULL'} AS global_id, ${kind} AS kind
        FROM ${quote(layer.table!)} WHERE ${key} = ANY($1::text[])`,
        [wanted],
      )
    : []
  const records = new Map(
    rows.map(({ key, id, global_id, kind }) => [key, { objectId: id, globalId: global_id, kind }]),
  )
  const others = await findForeign(
    database,
    call,
    rows.map(({ id }) => id),
  )
  return (id: unknown) => {
    const record = records.get(String(id))
    if (!record) throw new ServiceFault(404, `There is no record ${id ?? 'without an id'}.`)
    if (others.has(record.objectId)) throw foreign(record.objectId)
    return record
  }
}

function attributeOf({ attributes }: FeatureJson, name: string): unknown {
  const found = Object.entries(attributes ?? {}).find(([key]) => key.toUpperCase() === name.toUpperCase())
  return found?.[1]
}

function globalIdOf(layer: LayerEntry, feature: FeatureJson): string {
  return plainId(attributeOf(feature, globalIdField(layer)?.name ?? ''))
}

function plainId(id: unknown): string {
  return String(id ?? '')
    .trim()
    .replace(/^\{|\}$/g, '')
    .toLowerCase()
}

/** The system that the geometry names, else the service's own. */
function referenceOf(database: Database, service: ServiceEntry, { geometry }: FeatureJson) {
  const own = geometry?.spatialReference
  return readReference(
    database,
    own ? JSON.stringify(own) : String(service.wkid ?? 102100),
    'spatialReference',
  )
}
