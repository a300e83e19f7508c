import type { ServiceEntry } from '../catalog/types'
import type Database from '../database/Database'
import type { Context } from '../Endpoints'
import { readSpatialReference } from '../geometry/references'
import type { LayerCall } from '../layers/layerOperation'
import { type Parameters, readIds, readJson } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import Pause from '../turns/Pause'
import { cleanUpAttachments } from './attachments'
import findRecords, { digitsOf, findHistories } from './findRecords'
import { requireCreator, requireRight } from './rights'
import runTasks, { fail, outdatedFault, type RecordChange, type Task } from './runTasks'
import { requireSpace } from './space'
import {
  changedCells,
  deleteStatement,
  type FeatureJson,
  globalIdField,
  hasInvalidValues,
  insertStatement,
  newCells,
  type State,
  updateStatement,
} from './writeRecord'

/** The maximum number of records in one request. The more there are, the longer other users wait to edit. */
const maxEdits = 100_000

/**
 * Changes a layer's records: all or none of them, unless the caller wants to keep those that succeed. Each record that
 * fails has an error with the reason.
 */
export default async function applyEdits(context: Context, call: LayerCall) {
  const { service, layer, parameters, user } = call
  const { database } = context
  const isAtomic = parameters.rollbackOnFailure?.toLowerCase() !== 'false'
  const useGlobalIds = parameters.useGlobalIds?.toLowerCase() === 'true'
  const adds = readFeatures(parameters, 'adds')
  const updates = readFeatures(parameters, 'updates')
  const deletes = readDeletes(parameters.deletes, useGlobalIds)
  if (adds.length + updates.length + deletes.length > maxEdits)
    throw new ServiceFault(413, `You can edit up to ${maxEdits.toLocaleString('en')} records at once.`)
  if (adds.length || updates.length) await requireSpace(context, user)

  const idName = useGlobalIds ? globalIdField(layer)?.name.toUpperCase() : 'OBJECTID'
  const idOf = ({ attributes }: FeatureJson) => {
    const [, id] = Object.entries(attributes ?? {}).find(([name]) => name.toUpperCase() === idName) ?? []
    return useGlobalIds ? normalizeId(id) : id
  }
  const findRecord = await findRecords(database, call, [...updates.map(idOf), ...deletes], useGlobalIds)
  const historyOf = await findHistories(
    database,
    layer,
    useGlobalIds ? adds.map(idOf).map(String).filter(isGlobalId) : [],
  )
  const stamps = readStamps(parameters.stamps)
  /** Finds a record to edit. Fails if it has changed since the user saw it. */
  const findUnchanged = (id: unknown) => {
    const record = findRecord(id)
    const seenStamp = stamps.get(normalizeId(id))
    if (!record)
      throw seenStamp ? outdatedFault : new ServiceFault(404, `There is no record ${id ?? 'without an id'}.`)
    const { stamp, state, pastStates, ...ids } = record
    if (seenStamp !== undefined && seenStamp !== stamp) throw outdatedFault
    const metadata = { stamp: seenStamp, state: hasInvalidValues(layer, state) ? state : undefined }
    return { ids, state, pastStates: [state, ...pastStates], cells: { OBJECTID: ids.objectId, '': metadata } }
  }
  const time = new Date()
  const createEdit = async (feature: FeatureJson, pastStates: State[]) => {
    const reference = await referenceOf(database, service, feature)
    return { layer, feature, reference, user, time, pastStates }
  }
  const addedIds = new Set<string>()
  const tasksById = new Map<number, Task>()
  /** Updated records with values that are no longer allowed. If a user splits one, its pieces can have them, too. */
  const legacyStates = new Map<string, State>()
  const updateResults = await prepareTasks(updates, tasksById, async (feature) => {
    requireRight(call, 'Update')
    const { ids, state, pastStates, cells } = findUnchanged(idOf(feature))
    if (cells[''].state) legacyStates.set(JSON.stringify(state), state)
    return {
      ...ids,
      write: updateStatement,
      cells: { ...cells, ...changedCells(await createEdit(feature, pastStates), state) },
    }
  })
  const tasks = {
    addResults: await prepareTasks(adds, tasksById, async (feature) => {
      requireRight(call, 'Create')
      const id = useGlobalIds ? String(idOf(feature)) : ''
      const digits = digitsOf(id)
      const { restored, states } = historyOf(id)
      requireCreator(call, restored)
      const cells = newCells(await createEdit(feature, [...states, ...legacyStates.values()]), id, restored)
      if (id && !isGlobalId(id)) throw new ServiceFault(400, `"${id}" isn't a global ID.`)
      if (id && addedIds.has(digits)) throw new ServiceFault(400, `Two new records have the ID ${id}.`)
      addedIds.add(digits)
      return { write: insertStatement, cells }
    }),
    updateResults,
    deleteResults: await prepareTasks(deletes, tasksById, async (id) => {
      requireRight(call, 'Delete')
      const { ids, cells } = findUnchanged(id)
      return { ...ids, write: deleteStatement, cells }
    }),
  }
  await runTasks(database, layer, [...new Set(Object.values(tasks).flat())], isAtomic)

  const deletedIds = tasks.deleteResults
    .filter(({ result }) => result.success)
    .map(({ result }) => result.objectId!)
  if (deletedIds.length) await cleanUpAttachments(context, layer.table!, deletedIds)
  return Object.fromEntries(
    Object.entries(tasks).map(([name, list]) => [name, list.map(({ result }) => result)]),
  )
}

/** Prepares a task for each item. If a record appears again, its task is reused, and does what was requested last. */
async function prepareTasks<T>(
  items: T[],
  tasksById: Map<number, Task>,
  prepare: (item: T) => Promise<RecordChange>,
): Promise<Task[]> {
  const tasks: Task[] = []
  const pause = new Pause()
  for (const item of items) {
    let task: Task = { result: { objectId: null, globalId: null, success: false } }
    try {
      const { objectId = null, globalId = null, write, cells } = await prepare(item)
      if (objectId !== null) {
        task = tasksById.get(objectId) ?? task
        tasksById.set(objectId, task)
      }
      Object.assign(task.result, { objectId, globalId })
      Object.assign(task, { write, cells: write === updateStatement ? { ...task.cells, ...cells } : cells })
    } catch (error) {
      if (!(error instanceof ServiceFault)) throw error
      fail(task, error)
    }
    tasks.push(task)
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

/** A feature has attributes, a geometry, or both. */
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
  return list.map((id) => normalizeId(id))
}

function isGlobalId(id: string): boolean {
  return /^[\da-f]{32}$/.test(digitsOf(id))
}

/** The versions of records that the user saw last, by ID. */
function readStamps(text: string | undefined): Map<string, string> {
  const stamps = text?.trim() ? readJson<unknown>(text, 'stamps') : {}
  if (!isRecord(stamps)) throw new ServiceFault(400, 'The parameter "stamps" must be a JSON object.')
  return new Map(Object.entries(stamps).map(([id, stamp]) => [normalizeId(id), String(stamp)]))
}

function normalizeId(id: unknown): string {
  return String(id ?? '')
    .trim()
    .replace(/^\{|\}$/g, '')
    .toLowerCase()
}

/** The coordinate system that the geometry specifies, or else the service's own. */
function referenceOf(database: Database, service: ServiceEntry, { geometry }: FeatureJson) {
  const specified = geometry?.spatialReference
  return readSpatialReference(
    database,
    specified ? JSON.stringify(specified) : String(service.wkid ?? 102100),
    'spatialReference',
  )
}
