import type { ServiceEntry } from '../catalog/types'
import type Database from '../database/Database'
import type { Context } from '../Endpoints'
import { readReference } from '../geometry/references'
import type { LayerCall } from '../layers/layerOperation'
import { type Parameters, readIds, readJson } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import Pause from '../turns/Pause'
import { forgetAttachments } from './attachments'
import carryOut, { fail, outdated, type Task, type Work } from './carryOut'
import findRecords, { digitsOf, findFormer } from './findRecords'
import { admitBack, need } from './rights'
import { needRoom } from './room'
import {
  change,
  changedCells,
  deletion,
  type FeatureJson,
  globalIdField,
  insertion,
  isOdd,
  newCells,
  type State,
} from './writeRecord'

/** The maximum number of records in one request. The more there are, the longer other users wait to edit. */
const most = 100_000

/**
 * Changes a layer's records: all or none of them, unless the caller wants to keep those that succeed. Each record that
 * fails has an error with the reason.
 */
export default async function applyEdits(context: Context, call: LayerCall) {
  const { service, layer, parameters, user } = call
  const { database } = context
  const all = parameters.rollbackOnFailure?.toLowerCase() !== 'false'
  const useGlobalIds = parameters.useGlobalIds?.toLowerCase() === 'true'
  const adds = readFeatures(parameters, 'adds')
  const updates = readFeatures(parameters, 'updates')
  const deletes = readDeletes(parameters.deletes, useGlobalIds)
  if (adds.length + updates.length + deletes.length > most)
    throw new ServiceFault(413, `You can edit up to ${most.toLocaleString('en')} records at once.`)
  if (adds.length || updates.length) await needRoom(context, user)

  const idName = useGlobalIds ? globalIdField(layer)?.name.toUpperCase() : 'OBJECTID'
  const idOf = ({ attributes }: FeatureJson) => {
    const [, id] = Object.entries(attributes ?? {}).find(([name]) => name.toUpperCase() === idName) ?? []
    return useGlobalIds ? plainId(id) : id
  }
  const present = await findRecords(database, call, [...updates.map(idOf), ...deletes], useGlobalIds)
  const former = await findFormer(
    database,
    layer,
    useGlobalIds ? adds.map(idOf).map(String).filter(isId) : [],
  )
  const stamps = readStamps(parameters.stamps)
  /** Finds a record to edit. Fails if it has changed since the user saw it. */
  const find = (id: unknown) => {
    const record = present(id)
    const seen = stamps.get(plainId(id))
    if (!record) throw seen ? outdated : new ServiceFault(404, `There is no record ${id ?? 'without an id'}.`)
    const { stamp, state, former, ...ids } = record
    if (seen !== undefined && seen !== stamp) throw outdated
    const aside = { stamp: seen, state: isOdd(layer, state) ? state : undefined }
    return { ids, state, former: [state, ...former], cells: { OBJECTID: ids.objectId, '': aside } }
  }
  const time = new Date()
  const editOf = async (feature: FeatureJson, former: State[]) => {
    const reference = await referenceOf(database, service, feature)
    return { layer, feature, reference, user, time, former }
  }
  const added = new Set<string>()
  /** The tasks by object ID. */
  const changed = new Map<number, Task>()
  /** Updated records with values that are no longer allowed. If a user splits one, its pieces can have them, too. */
  const whole = new Map<string, State>()
  const updateResults = await tasksOf(updates, changed, async (feature) => {
    need(call, 'Update')
    const { ids, state, former, cells } = find(idOf(feature))
    if (cells[''].state) whole.set(JSON.stringify(state), state)
    return {
      ...ids,
      write: change,
      cells: { ...cells, ...changedCells(await editOf(feature, former), state) },
    }
  })
  const lists = {
    addResults: await tasksOf(adds, changed, async (feature) => {
      need(call, 'Create')
      const id = useGlobalIds ? String(idOf(feature)) : ''
      const digits = digitsOf(id)
      const { kept, states } = former(id)
      admitBack(call, kept)
      const cells = newCells(await editOf(feature, [...states, ...whole.values()]), id, kept)
      if (id && !isId(id)) throw new ServiceFault(400, `"${id}" isn't a global ID.`)
      if (id && added.has(digits)) throw new ServiceFault(400, `Two new records have the ID ${id}.`)
      added.add(digits)
      return { write: insertion, cells }
    }),
    updateResults,
    deleteResults: await tasksOf(deletes, changed, async (id) => {
      need(call, 'Delete')
      const { ids, cells } = find(id)
      return { ...ids, write: deletion, cells }
    }),
  }
  await carryOut(database, layer, [...new Set(Object.values(lists).flat())], all)

  const gone = lists.deleteResults
    .filter(({ result }) => result.success)
    .map(({ result }) => result.objectId!)
  if (gone.length) await forgetAttachments(context, layer.table!, gone)
  return Object.fromEntries(
    Object.entries(lists).map(([name, list]) => [name, list.map(({ result }) => result)]),
  )
}

/** Prepares a task for each item. If a record appears again, its task is reused, and does what was requested last. */
async function tasksOf<T>(
  items: T[],
  changed: Map<number, Task>,
  prepare: (item: T) => Promise<Work>,
): Promise<Task[]> {
  const tasks: Task[] = []
  const pause = new Pause()
  for (const item of items) {
    let task: Task = { result: { objectId: null, globalId: null, success: false } }
    try {
      const { objectId = null, globalId = null, write, cells } = await prepare(item)
      if (objectId !== null) {
        task = changed.get(objectId) ?? task
        changed.set(objectId, task)
      }
      Object.assign(task.result, { objectId, globalId })
      Object.assign(task, { write, cells: write === change ? { ...task.cells, ...cells } : cells })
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
  return list.map((id) => plainId(id))
}

function isId(id: string): boolean {
  return /^[\da-f]{32}$/.test(digitsOf(id))
}

/** The versions of records that the user saw last, by ID. */
function readStamps(text: string | undefined): Map<string, string> {
  const stamps = text?.trim() ? readJson<unknown>(text, 'stamps') : {}
  if (!isRecord(stamps)) throw new ServiceFault(400, 'The parameter "stamps" must be a JSON object.')
  return new Map(Object.entries(stamps).map(([id, stamp]) => [plainId(id), String(stamp)]))
}

function plainId(id: unknown): string {
  return String(id ?? '')
    .trim()
    .replace(/^\{|\}$/g, '')
    .toLowerCase()
}

/** The coordinate system that the geometry specifies, or else the service's own. */
function referenceOf(database: Database, service: ServiceEntry, { geometry }: FeatureJson) {
  const own = geometry?.spatialReference
  return readReference(
    database,
    own ? JSON.stringify(own) : String(service.wkid ?? 102100),
    'spatialReference',
  )
}
