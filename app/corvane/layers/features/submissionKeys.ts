import withMargin from '../../geometry/withMargin'
import type Graphic from '../../graphic'
import { graphicsExtent } from '../../graphicsUtils'
import QueryTask from '../../tasks/QueryTask'
import Query from '../../tasks/query'
import type FeatureLayer from '../FeatureLayer'
import type { EditResponse, Edits } from './edits'
import idOf from './idOf'
import isSameValue from './isSameValue'
import readStored from './readStored'

/**
 * How to find a new feature that was sent: by the global ID that it was sent with or, if the service accepts none, by
 * the highest object ID that existed at its location before.
 */
export type SubmissionKey = string | number

const submissionKeys = new WeakMap<Graphic, SubmissionKey>()
/** Features that were sent to be added or deleted, but got no response. */
const unconfirmed = new WeakSet<Graphic>()

export function isUnconfirmed(graphic: Graphic): boolean {
  return unconfirmed.has(graphic)
}

/** Marks a feature that this page, or an earlier one, may have sent. */
export function markUnconfirmed(graphic: Graphic, key = submissionKeys.get(graphic)): void {
  unconfirmed.add(graphic)
  if (key !== undefined) submissionKeys.set(graphic, key)
}

export function clearSubmissionKey(graphic: Graphic): void {
  unconfirmed.delete(graphic)
  submissionKeys.delete(graphic)
}

/**
 * Remembers a deleted feature's global ID: if it is restored, it has to be the same record, as others may refer to it.
 */
export function keepGlobalId({ supportsGlobalIds, globalIdField }: FeatureLayer, graphic: Graphic): void {
  const id = graphic.attributes[globalIdField]
  if (supportsGlobalIds && typeof id === 'string') submissionKeys.set(graphic, id)
}

/** Undefined if the service accepts no global IDs and the feature has never been sent. */
export function getSubmissionKey(layer: FeatureLayer, graphic: Graphic): SubmissionKey | undefined {
  if (layer.supportsGlobalIds && !submissionKeys.has(graphic)) submissionKeys.set(graphic, newGlobalId())
  return submissionKeys.get(graphic)
}

/** Makes sure that all new features can be found again after they are sent. */
export async function prepareSubmissionKeys(layer: FeatureLayer, adds: Graphic[]): Promise<void> {
  // An earlier version of the application found the feature by its location.
  for (const graphic of adds)
    if (layer.supportsGlobalIds && typeof submissionKeys.get(graphic) === 'number')
      submissionKeys.delete(graphic)
  const featuresWithoutKey = adds.filter((graphic) => getSubmissionKey(layer, graphic) === undefined)
  const extent = graphicsExtent(featuresWithoutKey)
  // Some services let everyone add features, but don't allow queries.
  if (!extent || !/^$|query/i.test(layer.capabilities)) return
  const query = new Query({ ...layer._completeQuery({ geometry: withMargin(extent) }), where: null })
  const ids = await new QueryTask(layer.url!).executeForIds(query)
  const maxId = ids.reduce<number>((maxId, id) => Math.max(maxId, Number(id)), 0)
  for (const graphic of featuresWithoutKey) submissionKeys.set(graphic, maxId)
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
export async function recoverResponse(
  layer: FeatureLayer,
  { adds, updates, deletes }: Edits,
): Promise<EditResponse | null> {
  const found = await Promise.all(adds.map((graphic) => findSavedFeature(layer, graphic)))
  const added = found.filter((feature) => feature !== undefined)
  const isSaved = adds.length
    ? added.length === adds.length
    : !(await readStored(layer, { objectIds: deletes.map((graphic) => idOf(graphic, layer)) })).size
  if (!isSaved) return null
  // Others may have changed the features since.
  layer.refresh()
  const [addResults, updateResults, deleteResults] = [added, updates, deletes].map((graphics) =>
    graphics.map((graphic) => createSuccessResult(layer, graphic)),
  )
  return { addResults, updateResults, deleteResults }
}

/** Whether the service has saved the changed values of all these features, so that only its response got lost. */
export async function hasSavedValues(layer: FeatureLayer, updates: Graphic[]): Promise<boolean> {
  // Services may store shapes in a slightly different way.
  if (updates.some(({ geometry }) => geometry)) return false
  const objectIds = updates.map((graphic) => idOf(graphic, layer))
  const stored = await readStored(layer, { objectIds, returnGeometry: false }).catch(() => null)
  return updates.every((graphic) => {
    const current = stored?.get(idOf(graphic, layer))
    // Compare fractions exactly, because the user may have changed only their last digit.
    const isSaved = ([name, value]: [string, unknown]) =>
      !layer.getField(name)?.editable || String(value ?? '') === String(current?.attributes[name] ?? '')
    return current && Object.entries(graphic.attributes).every(isSaved)
  })
}

/** The result for a feature whose edit was already saved. */
export function createSuccessResult(layer: FeatureLayer, graphic: Graphic) {
  const globalId = graphic.attributes[layer.globalIdField] as string | undefined
  return { objectId: idOf(graphic, layer), globalId, success: true }
}

/** The stored feature that a new one has become, if it was saved. */
export async function findSavedFeature(layer: FeatureLayer, graphic: Graphic): Promise<Graphic | undefined> {
  const key = submissionKeys.get(graphic)
  if (typeof key !== 'string') return findByLocation(layer, graphic, key)
  const where = `${layer.globalIdField} = '${key}'`
  return [...(await readStored(layer, { where, returnGeometry: false })).values()][0]
}

/** A new feature in the same location. It should have the same values, but someone may have corrected them. */
async function findByLocation(
  layer: FeatureLayer,
  graphic: Graphic,
  maxOldId?: number,
): Promise<Graphic | undefined> {
  const { geometry, attributes } = graphic
  const location = geometry?.getExtent()
  if (!location) return
  const filledFields = layer.fields.filter(({ name, editable }) => editable && attributes[name] != null)
  const query = { geometry: withMargin(location), outSpatialReference: location.spatialReference }
  const candidates = [...(await readStored(layer, query)).values()].filter((feature) => {
    const extent = feature.geometry?.getExtent()
    if (!extent || idOf(feature, layer) <= (maxOldId ?? 0)) return false
    return withMargin(location).contains(extent) && withMargin(extent).contains(location)
  })
  const hasSameValues = (feature: Graphic) =>
    filledFields.every(({ name }) => isSameValue(feature.attributes[name], attributes[name]))
  return candidates.find(hasSameValues) ?? (maxOldId === undefined ? undefined : candidates[0])
}
