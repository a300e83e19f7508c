import { normalize } from '../../geometry/normalizeUtils'
import type Graphic from '../../graphic'
import request, { type CancellablePromise } from '../../request'
import FeatureEditResult, { type FeatureEditResultJSON } from '../FeatureEditResult'
import type FeatureLayer from '../FeatureLayer'
import { splitAddress } from '../mapService'

export interface Edits {
  adds: Graphic[]
  updates: Graphic[]
  deletes: Graphic[]
}

/** What became of each feature, in the order in which they were given. */
export interface EditResults {
  adds: FeatureEditResult[]
  updates: FeatureEditResult[]
  deletes: FeatureEditResult[]
}

interface Answer {
  addResults?: FeatureEditResultJSON[] | null
  updateResults?: FeatureEditResultJSON[] | null
  deleteResults?: FeatureEditResultJSON[] | null
}

/** Has the service save edits: all of them or, when one fails, none. */
export function sendEdits(
  layer: FeatureLayer,
  { adds, updates, deletes }: Edits,
): CancellablePromise<Answer> {
  const { path, parameters } = splitAddress(layer.url!)
  const rows = (graphics: Graphic[], isNew: boolean) =>
    graphics.length ? JSON.stringify(graphics.map((graphic) => featureOf(graphic, layer, isNew))) : null
  return request<Answer>({
    url: `${path}/applyEdits`,
    content: {
      ...parameters,
      f: 'json',
      adds: rows(adds, true),
      updates: rows(updates, false),
      deletes: deletes.map(({ attributes }) => attributes[layer.objectIdField]).join() || null,
      rollbackOnFailure: true,
      gdbVersion: layer.gdbVersion,
    },
    method: 'POST',
  })
}

/** A feature as the service takes it, without the values that are the service's own to set. */
function featureOf({ attributes, geometry }: Graphic, layer: FeatureLayer, isNew: boolean): object {
  const values: Record<string, unknown> = {}
  for (const { name, editable } of layer.fields)
    if (editable && attributes[name] !== undefined) values[name] = attributes[name]
  if (!isNew) values[layer.objectIdField] = attributes[layer.objectIdField]
  const isSent = geometry && (isNew || layer.allowGeometryUpdates)
  return { attributes: values, ...(isSent && { geometry: normalize(geometry).toJson() }) }
}

/** Every feature gets its result; one that the service says nothing of wasn't saved. */
export function readResults(answer: Answer, edits: Edits): EditResults {
  const match = (graphics: Graphic[], results: FeatureEditResultJSON[] | null | undefined) =>
    graphics.map((_, index) => new FeatureEditResult(results?.[index] ?? {}))
  return {
    adds: match(edits.adds, answer.addResults),
    updates: match(edits.updates, answer.updateResults),
    deletes: match(edits.deletes, answer.deleteResults),
  }
}

/** What a request that failed as a whole means for each feature. */
export function allFailed(edits: Edits, idField: string, error: Error): EditResults {
  const failure = { success: false, error: { message: error.message } }
  const results = (graphics: Graphic[], isNew = false) =>
    graphics.map(({ attributes }) => {
      const objectId = isNew ? -1 : (attributes[idField] as number)
      return new FeatureEditResult({ ...failure, objectId })
    })
  return { adds: results(edits.adds, true), updates: results(edits.updates), deletes: results(edits.deletes) }
}
