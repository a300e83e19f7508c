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
 * How to find a new feature that was sent: by the global ID that it was sent with or, if the service accepts none, by
 * the highest object ID that existed at its location before.
 */
export type Trace = string | number

const traces = new WeakMap<Graphic, Trace>()
/** Features that were sent to be added or deleted, but got no response. */
const onTheirWay = new WeakSet<Graphic>()

export function isOnItsWay(graphic: Graphic): boolean {
  return onTheirWay.has(graphic)
}

/** Marks a feature that this page, or an earlier one, may have sent. */
export function mayHaveArrived(graphic: Graphic, trace = traces.get(graphic)): void {
  onTheirWay.add(graphic)
  if (trace !== undefined) traces.set(graphic, trace)
}

export function forget(graphic: Graphic): void {
  onTheirWay.delete(graphic)
  traces.delete(graphic)
}

/**
 * Remembers a deleted feature's global ID: if it is restored, it has to be the same record, as others may refer to it.
 */
export function keepId({ takesGlobalIds, globalIdField }: FeatureLayer, graphic: Graphic): void {
  const id = graphic.attributes[globalIdField]
  if (takesGlobalIds && typeof id === 'string') traces.set(graphic, id)
}

/** Undefined if the service accepts no global IDs and the feature has never been sent. */
export function traceOf(layer: FeatureLayer, graphic: Graphic): Trace | undefined {
  if (layer.takesGlobalIds && !traces.has(graphic)) traces.set(graphic, newGlobalId())
  return traces.get(graphic)
}

/** Gives all new features a trace before they are sent. */
export async function traceAll(layer: FeatureLayer, adds: Graphic[]): Promise<void> {
  // An earlier version of the application found the feature by its location.
  for (const graphic of adds)
    if (layer.takesGlobalIds && typeof traces.get(graphic) === 'number') traces.delete(graphic)
  const unknown = adds.filter((graphic) => traceOf(layer, graphic) === undefined)
  const place = graphicsExtent(unknown)
  // Some services let everyone add features, but don't allow queries.
  if (!place || !/^$|query/i.test(layer.capabilities)) return
  const query = new Query({ ...layer._complete({ geometry: withMargin(place) }), where: null })
  const ids = await new QueryTask(layer.url!).executeForIds(query)
  const last = ids.reduce<number>((last, id) => Math.max(last, Number(id)), 0)
  for (const graphic of unknown) traces.set(graphic, last)
}

/** A random UUID in braces. */
function newGlobalId(): string {
  const digits = [...crypto.getRandomValues(new Uint8Array(16))]
    .map((byte, index) => (index === 6 ? (byte & 15) | 64 : index === 8 ? (byte & 63) | 128 : byte))
    .map((byte) => byte.toString(16).padStart(2, '0'))
    .join('')
  return `{${digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-').toUpperCase()}}`
}

/** Reconstructs a response that got lost. Null if nothing was saved: edits are saved all together or not at all. */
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
  // Others may have changed the features since.
  layer.refresh()
  const [addResults, updateResults, deleteResults] = [added, updates, deletes].map((graphics) =>
    graphics.map((graphic) => done(layer, graphic)),
  )
  return { addResults, updateResults, deleteResults }
}

/** The result for a feature whose edit was already saved. */
export function done(layer: FeatureLayer, graphic: Graphic) {
  const globalId = graphic.attributes[layer.globalIdField] as string | undefined
  return { objectId: idOf(graphic, layer), globalId, success: true }
}

/** The stored feature that a new one has become, if it was saved. */
export async function findAdded(layer: FeatureLayer, graphic: Graphic): Promise<Graphic | undefined> {
  const trace = traces.get(graphic)
  if (typeof trace !== 'string') return findInPlace(layer, graphic, trace)
  const where = `${layer.globalIdField} = '${trace}'`
  return [...(await readStored(layer, { where, returnGeometry: false })).values()][0]
}

/** A new feature in the same location. It should have the same values, but someone may have corrected them. */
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
