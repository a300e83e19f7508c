import withMargin from '../../geometry/withMargin'
import type Graphic from '../../graphic'
import { graphicsExtent } from '../../graphicsUtils'
import QueryTask from '../../tasks/QueryTask'
import Query from '../../tasks/query'
import type FeatureLayer from '../FeatureLayer'
import type { EditAnswer, Edits } from './edits'
import idOf from './idOf'
import isSameValue from './isSameValue'
import readStored from './readStored'

/**
 * By what a new feature is found: the global id that it is sent with or, where the service takes none, the highest
 * object id that there was in its place before.
 */
export type Trace = string | number

const traces = new WeakMap<Graphic, Trace>()
/** What was sent to be added or deleted, without an answer. */
const onTheirWay = new WeakSet<Graphic>()

export function isOnItsWay(graphic: Graphic): boolean {
  return onTheirWay.has(graphic)
}

/** This page or an earlier one may have sent it. */
export function mayHaveArrived(graphic: Graphic, trace = traces.get(graphic)): void {
  onTheirWay.add(graphic)
  if (trace !== undefined) traces.set(graphic, trace)
}

export function forget(graphic: Graphic): void {
  onTheirWay.delete(graphic)
  traces.delete(graphic)
}

/** One that was deleted, and is brought back, is the same record: others may refer to it. */
export function keepId({ takesGlobalIds, globalIdField }: FeatureLayer, graphic: Graphic): void {
  const id = graphic.attributes[globalIdField]
  if (takesGlobalIds && typeof id === 'string') traces.set(graphic, id)
}

/** Nothing for a service that takes no global ids, as long as it is sent nothing. */
export function traceOf(layer: FeatureLayer, graphic: Graphic): Trace | undefined {
  if (layer.takesGlobalIds && !traces.has(graphic)) traces.set(graphic, newGlobalId())
  return traces.get(graphic)
}

/** Has all new features known by something before they leave. */
export async function traceAll(layer: FeatureLayer, adds: Graphic[]): Promise<void> {
  // An earlier version knew it by its place.
  for (const graphic of adds)
    if (layer.takesGlobalIds && typeof traces.get(graphic) === 'number') traces.delete(graphic)
  const unknown = adds.filter((graphic) => traceOf(layer, graphic) === undefined)
  const place = graphicsExtent(unknown)
  // Some take reports from everybody, and tell nobody of them.
  if (!place || !/^$|query/i.test(layer.capabilities)) return
  const query = new Query({ ...layer._complete({ geometry: withMargin(place) }), where: null })
  const ids = await new QueryTask(layer.url!).executeForIds(query)
  const last = ids.reduce<number>((last, id) => Math.max(last, Number(id)), 0)
  for (const graphic of unknown) traces.set(graphic, last)
}

/** A random one. */
function newGlobalId(): string {
  const digits = [...crypto.getRandomValues(new Uint8Array(16))]
    .map((byte, index) => (index === 6 ? (byte & 15) | 64 : index === 8 ? (byte & 63) | 128 : byte))
    .map((byte) => byte.toString(16).padStart(2, '0'))
    .join('')
  return `{${digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-').toUpperCase()}}`
}

/** The answer that got lost, null if there was none. All of an edit is saved, or nothing. */
export async function findArrived(
  layer: FeatureLayer,
  { adds, updates, deletes }: Edits,
): Promise<EditAnswer | null> {
  const found = await Promise.all(adds.map((graphic) => findAdded(layer, graphic)))
  const added = found.filter((feature) => feature !== undefined)
  const isThere = adds.length
    ? added.length === adds.length
    : !(await readStored(layer, { objectIds: deletes.map((graphic) => idOf(graphic, layer)) })).size
  if (!isThere) return null
  // Others may have changed it since.
  layer.refresh()
  const [addResults, updateResults, deleteResults] = [added, updates, deletes].map((graphics) =>
    graphics.map((graphic) => done(layer, graphic)),
  )
  return { addResults, updateResults, deleteResults }
}

/** The result of a feature that is as it was to be. */
export function done(layer: FeatureLayer, graphic: Graphic) {
  const globalId = graphic.attributes[layer.globalIdField] as string | undefined
  return { objectId: idOf(graphic, layer), globalId, success: true }
}

/** What came of a new feature. */
export async function findAdded(layer: FeatureLayer, graphic: Graphic): Promise<Graphic | undefined> {
  const trace = traces.get(graphic)
  if (typeof trace !== 'string') return findInPlace(layer, graphic, trace)
  const where = `${layer.globalIdField} = '${trace}'`
  return [...(await readStored(layer, { where, returnGeometry: false })).values()][0]
}

/** What is in the same place, and wasn't there before: with the same values, unless somebody has corrected them. */
async function findInPlace(
  layer: FeatureLayer,
  graphic: Graphic,
  last?: number,
): Promise<Graphic | undefined> {
  const { geometry, attributes } = graphic
  const place = geometry?.getExtent()
  if (!place) return
  const given = layer.fields.filter(({ name, editable }) => editable && attributes[name] != null)
  const query = { geometry: withMargin(place), outSpatialReference: place.spatialReference }
  const there = [...(await readStored(layer, query)).values()].filter((feature) => {
    const extent = feature.geometry?.getExtent()
    if (!extent || idOf(feature, layer) <= (last ?? 0)) return false
    return withMargin(place).contains(extent) && withMargin(extent).contains(place)
  })
  const hasAll = (feature: Graphic) =>
    given.every(({ name }) => isSameValue(feature.attributes[name], attributes[name]))
  return there.find(hasAll) ?? (last === undefined ? undefined : there[0])
}
