import { normalize } from '../../geometry/normalizeUtils'
import type Graphic from '../../graphic'
import request, { type CancellablePromise } from '../../request'
import { appendPath } from '../../urlUtils'
import FeatureEditResult, { type FeatureEditResultJSON } from '../FeatureEditResult'
import type FeatureLayer from '../FeatureLayer'
import { stampOf } from './readStored'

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

export interface EditAnswer {
  addResults?: FeatureEditResultJSON[] | null
  updateResults?: FeatureEditResultJSON[] | null
  deleteResults?: FeatureEditResultJSON[] | null
}

export interface EditOptions {
  /** False: what can be saved is saved, whatever becomes of the rest. */
  rollbackOnFailure?: boolean
  /** Milliseconds for the service to answer in; what it was sent may be saved all the same. */
  timeout?: number
  /**
   * Looks at what is to be changed or deleted right before anything leaves; if it fails, nothing does. Where the service
   * finds that somebody was quicker all the same, it looks again.
   */
  check?: () => Promise<Stored | null>
}

/** What the service has, by object ids. */
export type Stored = Map<unknown, Graphic>

/** Has the service save edits: all of them or, when one fails, none, unless the options say otherwise. */
export function sendEdits(
  layer: FeatureLayer,
  { adds, updates, deletes }: Edits,
  { rollbackOnFailure = true, timeout }: EditOptions = {},
  /** Of all of them, where new features bring their own. */
  globalIds: Map<Graphic, unknown> | null = null,
  stored: Stored | null = null,
): CancellablePromise<EditAnswer> {
  const rows = (graphics: Graphic[], isNew: boolean) => {
    const features = graphics.map((graphic) => featureOf(graphic, layer, isNew, globalIds?.get(graphic)))
    return features.length ? JSON.stringify(features) : null
  }
  const idOf = (graphic: Graphic) => globalIds?.get(graphic) ?? graphic.attributes[layer.objectIdField]
  const seen = [...updates, ...deletes].flatMap((graphic) => {
    const stamp = stampOf(stored?.get(graphic.attributes[layer.objectIdField]))
    return stamp ? [[idOf(graphic), stamp]] : []
  })
  return request<EditAnswer>({
    url: appendPath(layer.url!, 'applyEdits'),
    content: {
      f: 'json',
      adds: rows(adds, true),
      updates: rows(updates, false),
      deletes: deletes.map(idOf).join() || null,
      useGlobalIds: !!globalIds || null,
      stamps: seen.length ? JSON.stringify(Object.fromEntries(seen)) : null,
      rollbackOnFailure,
      gdbVersion: layer.gdbVersion,
    },
    method: 'POST',
    isSigned: true,
    ...(timeout && { timeout }),
  })
}

/** A feature as the service takes it, without the values that are the service's own to set. */
function featureOf(
  { attributes, geometry }: Graphic,
  layer: FeatureLayer,
  isNew: boolean,
  globalId: unknown,
): object {
  const values: Record<string, unknown> = {}
  for (const { name, editable } of layer.fields)
    if (editable && attributes[name] !== undefined) values[name] = attributes[name]
  if (!isNew) values[layer.objectIdField] = attributes[layer.objectIdField]
  if (globalId) values[layer.globalIdField] = globalId
  // A shape that the page sends back would have lost its measures.
  const isSent = geometry && (isNew || (layer.allowGeometryUpdates && !layer.hasM))
  return { attributes: values, ...(isSent && { geometry: normalize(geometry).toJson() }) }
}

/** Every feature gets its result; one that the service says nothing of wasn't saved. */
export function readResults(answer: EditAnswer | null, edits: Edits, idField: string): EditResults {
  const match = (graphics: Graphic[], results: FeatureEditResultJSON[] | null | undefined, isNew = false) =>
    graphics.map(({ attributes }, index) => {
      const result = results?.[index] ?? {}
      // Services may leave out which feature it was that they didn't save.
      const objectId = isNew || result.success ? result.objectId : (attributes[idField] as number)
      return new FeatureEditResult({ ...result, objectId })
    })
  return {
    adds: match(edits.adds, answer?.addResults, true),
    updates: match(edits.updates, answer?.updateResults),
    deletes: match(edits.deletes, answer?.deleteResults),
  }
}

/** What a request that failed as a whole means for each feature. */
export function allFailed(edits: Edits, idField: string, { message }: Error): EditResults {
  const failed = (graphics: Graphic[]) => graphics.map(() => ({ success: false, error: { message } }))
  const answer = {
    addResults: failed(edits.adds),
    updateResults: failed(edits.updates),
    deleteResults: failed(edits.deletes),
  }
  return readResults(answer, edits, idField)
}
