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

/** The result for each feature, in the order of the edits. */
export interface EditResults {
  adds: FeatureEditResult[]
  updates: FeatureEditResult[]
  deletes: FeatureEditResult[]
}

export interface EditResponse {
  addResults?: FeatureEditResultJSON[] | null
  updateResults?: FeatureEditResultJSON[] | null
  deleteResults?: FeatureEditResultJSON[] | null
}

export interface EditOptions {
  /** With false, everything that can be saved is saved, even if other edits fail. */
  rollbackOnFailure?: boolean
  /** Milliseconds to wait for a response. After a timeout, the edits may have been saved all the same. */
  timeout?: number
  /**
   * Checks the features to change or delete right before the edits are sent. If it throws, nothing is sent. It runs
   * again if the service reports that someone else was faster.
   */
  check?: () => Promise<StoredFeatures | null>
}

/** Features as the service has them, by object ID. */
export type StoredFeatures = Map<unknown, Graphic>

/** Sends edits to the service. By default, none is saved if one fails. */
export function sendEdits(
  layer: FeatureLayer,
  { adds, updates, deletes }: Edits,
  { rollbackOnFailure = true, timeout }: EditOptions = {},
  /** The global IDs of all features in the edits. Only needed if new features are sent with global IDs. */
  globalIds: Map<Graphic, unknown> | null = null,
  stored: StoredFeatures | null = null,
): CancellablePromise<EditResponse> {
  const encodeFeatures = (graphics: Graphic[], isNew: boolean) => {
    const features = graphics.map((graphic) => toFeatureJSON(graphic, layer, isNew, globalIds?.get(graphic)))
    return features.length ? JSON.stringify(features) : null
  }
  const idOf = (graphic: Graphic) => globalIds?.get(graphic) ?? graphic.attributes[layer.objectIdField]
  const stamps = [...updates, ...deletes].flatMap((graphic) => {
    const stamp = stampOf(stored?.get(graphic.attributes[layer.objectIdField]))
    return stamp ? [[idOf(graphic), stamp]] : []
  })
  return request<EditResponse>({
    url: appendPath(layer.url!, 'applyEdits'),
    content: {
      f: 'json',
      adds: encodeFeatures(adds, true),
      updates: encodeFeatures(updates, false),
      deletes: deletes.map(idOf).join() || null,
      useGlobalIds: !!globalIds || null,
      stamps: stamps.length ? JSON.stringify(Object.fromEntries(stamps)) : null,
      rollbackOnFailure,
      gdbVersion: layer.gdbVersion,
    },
    method: 'POST',
    requiresSameUser: true,
    ...(timeout && { timeout }),
  })
}

/** A feature in the service's format, without values that only the service sets. */
function toFeatureJSON(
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
  // Existing shapes with M values aren't sent, because the page doesn't keep those values.
  const isSent = geometry && (isNew || (layer.allowGeometryUpdates && !layer.hasM))
  return { attributes: values, ...(isSent && { geometry: normalize(geometry).toJson() }) }
}

/** Returns a result for every feature. A feature that the response doesn't mention wasn't saved. */
export function readResults(response: EditResponse | null, edits: Edits, idField: string): EditResults {
  const match = (graphics: Graphic[], results: FeatureEditResultJSON[] | null | undefined, isNew = false) =>
    graphics.map(({ attributes }, index) => {
      const result = results?.[index] ?? {}
      // Services may omit the ID of a feature that they didn't save.
      const objectId = isNew || result.success ? result.objectId : (attributes[idField] as number)
      return new FeatureEditResult({ ...result, objectId })
    })
  return {
    adds: match(edits.adds, response?.addResults, true),
    updates: match(edits.updates, response?.updateResults),
    deletes: match(edits.deletes, response?.deleteResults),
  }
}

/** The result for each feature if the whole request failed. */
export function toFailedResults(edits: Edits, idField: string, { message }: Error): EditResults {
  const createFailures = (graphics: Graphic[]) => graphics.map(() => ({ success: false, error: { message } }))
  const response = {
    addResults: createFailures(edits.adds),
    updateResults: createFailures(edits.updates),
    deleteResults: createFailures(edits.deletes),
  }
  return readResults(response, edits, idField)
}
