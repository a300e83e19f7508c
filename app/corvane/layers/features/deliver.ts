import Extent from '../../geometry/Extent'
import type Graphic from '../../graphic'
import ServiceError from '../../io/ServiceError'
import type FeatureLayer from '../FeatureLayer'
import { type EditAnswer, type EditOptions, type Edits, sendEdits } from './edits'
import isSameValue from './isSameValue'

/** Metres, or less: services store coordinates a little rounded. */
const precision = 0.01

/** What was sent to be added or deleted and never answered for, with the highest object id that there was before. */
const unanswered = new WeakMap<Graphic, number>()

/** Sends edits to the service. A try that wasn't answered may have arrived all the same: the next one asks first. */
export default async function deliver(
  layer: FeatureLayer,
  edits: Edits,
  options?: EditOptions,
): Promise<EditAnswer> {
  const graphics = [...edits.adds, ...edits.deletes]
  const mayBeThere = graphics.length > 0 && graphics.every((graphic) => unanswered.has(graphic))
  const arrived = mayBeThere ? await findArrived(layer, edits) : null
  if (!arrived) await options?.check?.()
  const lastId = lastIdOf(layer)
  try {
    const answer = arrived ?? (await sendRest(layer, edits, options))
    for (const graphic of graphics) unanswered.delete(graphic)
    return answer
  } catch (error) {
    for (const graphic of graphics)
      if (isUnanswered(error)) unanswered.set(graphic, lastId)
      else unanswered.delete(graphic)
    throw error
  }
}

async function sendRest(layer: FeatureLayer, edits: Edits, options?: EditOptions): Promise<EditAnswer> {
  const isGone = (graphic: Graphic) => !!options?.isGone?.(idOf(graphic, layer))
  const deletes = edits.deletes.filter((graphic) => !isGone(graphic))
  const isLeft = edits.adds.length || edits.updates.length || deletes.length
  const answer = isLeft ? await sendEdits(layer, { ...edits, deletes }, options) : {}
  const results = [...(answer.deleteResults ?? [])]
  const deleteResults = edits.deletes.map((graphic) =>
    isGone(graphic) ? { objectId: idOf(graphic, layer), success: true } : results.shift()!,
  )
  return { ...answer, deleteResults }
}

/** The highest object id that the page knows of. */
export function lastIdOf(layer: FeatureLayer): number {
  return layer.graphics.reduce((last, graphic) => Math.max(last, idOf(graphic, layer)), 0)
}

/** A page that has gone may have sent the graphic; `lastId` is from before that. */
export function mayHaveArrived(graphic: Graphic, lastId: number): void {
  unanswered.set(graphic, lastId)
}

/** Only a word of the service itself says that nothing was saved. */
export function isUnanswered(error: unknown): boolean {
  const code = error instanceof ServiceError ? Number(error.code) : Number.NaN
  return !(code >= 400 && code < 500)
}

/** The answer that got lost, null if there was none. All of an edit is saved, or nothing. */
async function findArrived(
  layer: FeatureLayer,
  { adds, updates, deletes }: Edits,
): Promise<EditAnswer | null> {
  const done = (objectId: number) => ({ objectId, success: true })
  const given = (graphics: Graphic[]) => graphics.map((graphic) => idOf(graphic, layer))
  const added = await Promise.all(adds.map((graphic) => findAdded(layer, graphic)))
  const isThere = adds.length
    ? added.every((id) => id !== null)
    : !(await layer.queryIds({ objectIds: given(deletes) })).length
  if (!isThere) return null
  return {
    addResults: added.map((id) => done(id!)),
    updateResults: given(updates).map(done),
    deleteResults: given(deletes).map(done),
  }
}

/** The object id of the feature that came of a graphic. */
async function findAdded(layer: FeatureLayer, graphic: Graphic): Promise<number | null> {
  const { geometry, attributes } = graphic
  const around = geometry?.getExtent()
  if (!around) return null
  const { xmin, ymin, xmax, ymax, spatialReference } = around
  const [west, south, east, north] = [xmin - precision, ymin - precision, xmax + precision, ymax + precision]
  const area = new Extent(west, south, east, north, spatialReference)
  const { features } = await layer.queryFeatures({ geometry: area, outFields: ['*'] })
  const given = layer.fields.filter(({ name, editable }) => editable && attributes[name] != null)
  const found = features.find((feature) => {
    const extent = feature.geometry?.getExtent()
    if (!extent || idOf(feature, layer) <= unanswered.get(graphic)!) return false
    const isThere = (['xmin', 'ymin', 'xmax', 'ymax'] as const).every(
      (side) => Math.abs(extent[side] - around[side]) < precision,
    )
    return isThere && given.every(({ name }) => isSameValue(feature.attributes[name], attributes[name]))
  })
  return found ? idOf(found, layer) : null
}

function idOf({ attributes }: Graphic, { objectIdField }: FeatureLayer): number {
  return Number(attributes[objectIdField]) || 0
}
