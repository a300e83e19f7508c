import type Graphic from '../../graphic'
import { unreadableMessage } from '../../io/readResponse'
import ServiceError from '../../io/ServiceError'
import type FeatureLayer from '../FeatureLayer'
import { type EditOptions, type EditResponse, type Edits, type StoredFeatures, sendEdits } from './edits'
import idOf from './idOf'
import readStored from './readStored'
import {
  clearSubmissionKey,
  createSuccessResult,
  findSavedFeature,
  getSubmissionKey,
  hasSavedValues,
  isUnconfirmed,
  keepGlobalId,
  markUnconfirmed,
  prepareSubmissionKeys,
  recoverResponse,
} from './submissionKeys'

/** How often edits are checked and sent again if others keep changing the same features. */
const maxTries = 5

/** Sends edits to the service. An earlier attempt without a response may have been saved, so this is checked first. */
export default async function deliverEdits(
  layer: FeatureLayer,
  edits: Edits,
  options?: EditOptions,
): Promise<EditResponse> {
  const graphics = [...edits.adds, ...edits.deletes]
  const isRetry = graphics.length > 0 && graphics.every(isUnconfirmed)
  let response = isRetry ? await recoverResponse(layer, edits) : null
  if (!response) await prepareSubmissionKeys(layer, edits.adds)
  for (let tries = 0; !response || (hasFailedWith(response, 412) && tries < maxTries); tries++) {
    const stored = (await options?.check?.()) ?? null
    try {
      response = await sendRemaining(layer, edits, options, stored)
    } catch (error) {
      if (!isOutcomeUnknown(error)) throw error
      for (const graphic of graphics) markUnconfirmed(graphic)
      if (graphics.length || !(await hasSavedValues(layer, edits.updates))) throw error
      response = { updateResults: edits.updates.map((graphic) => createSuccessResult(layer, graphic)) }
    }
  }
  // The first attempt may have been saved after the check above, so check again.
  if (isRetry && hasFailures(response)) response = (await recoverResponse(layer, edits)) ?? response
  if (hasFailures(response)) return response
  graphics.forEach(clearSubmissionKey)
  for (const graphic of edits.deletes) keepGlobalId(layer, graphic)
  return response
}

/**
 * Sends the edits that are still needed. If someone else has already deleted a feature, that counts as success. So does
 * a feature that someone else has already restored: it is in `restored`.
 */
async function sendRemaining(
  layer: FeatureLayer,
  edits: Edits,
  options: EditOptions | undefined,
  stored: StoredFeatures | null,
  restored = new Map<Graphic, Graphic>(),
): Promise<EditResponse> {
  const { adds, deletes } = edits
  const isDeleted = (graphic: Graphic) => stored?.has(idOf(graphic, layer)) === false
  const remaining = {
    ...edits,
    adds: adds.filter((graphic) => !restored.has(graphic)),
    deletes: deletes.filter((graphic) => !isDeleted(graphic)),
  }
  const hasRemaining = Object.values(remaining).some((graphics) => graphics.length)
  const response = hasRemaining
    ? await sendEdits(layer, remaining, options, await readGlobalIds(layer, remaining), stored)
    : {}
  // Edits that the response doesn't mention may have been saved.
  if (!hasAllResults(remaining, response)) throw new Error(unreadableMessage)
  if (!restored.size && hasFailedWith(response, 409)) {
    for (const graphic of layer.supportsGlobalIds ? adds : []) {
      const feature = await findSavedFeature(layer, graphic)
      if (feature) restored.set(graphic, feature)
    }
    if (restored.size) return sendRemaining(layer, edits, options, stored, restored)
  }
  // Others may have changed the features since.
  if (restored.size) layer.refresh()
  const [added, deleted] = [response.addResults, response.deleteResults].map((results) => [
    ...(results ?? []),
  ])
  return {
    ...response,
    addResults: adds.map((graphic) =>
      restored.has(graphic) ? createSuccessResult(layer, restored.get(graphic)!) : added!.shift()!,
    ),
    deleteResults: deletes.map((graphic) =>
      isDeleted(graphic) ? createSuccessResult(layer, graphic) : deleted!.shift()!,
    ),
  }
}

/** If new features are sent with global IDs, all other features of the edit have to be identified by theirs, too. */
async function readGlobalIds(
  layer: FeatureLayer,
  { adds, updates, deletes }: Edits,
): Promise<Map<Graphic, unknown> | null> {
  const { supportsGlobalIds, objectIdField, globalIdField } = layer
  if (!supportsGlobalIds || !adds.length) return null
  const others = [...updates, ...deletes]
  const objectIds = others.map((graphic) => idOf(graphic, layer))
  const outFields = [objectIdField, globalIdField]
  const stored = await readStored(layer, { objectIds, outFields, returnGeometry: false })
  const ids = objectIds.map((id) => stored.get(id)?.attributes[globalIdField] ?? id)
  const allIds = [...adds.map((graphic) => getSubmissionKey(layer, graphic)), ...ids]
  return new Map([...adds, ...others].map((graphic, index) => [graphic, allIds[index]]))
}

function hasFailures(response: EditResponse): boolean {
  return getResults(response).some((result) => !result?.success)
}

function hasAllResults({ adds, updates, deletes }: Edits, response: EditResponse): boolean {
  const { addResults, updateResults, deleteResults } = response
  const results = [addResults, updateResults, deleteResults]
  return [adds, updates, deletes].every(({ length }, index) => length <= (results[index]?.length ?? 0))
}

/** Whether nothing was saved, and the code is among the reasons. */
function hasFailedWith(response: EditResponse, code: number): boolean {
  const results = getResults(response)
  return results.every((result) => !result?.success) && results.some((result) => result?.error?.code === code)
}

function getResults({ addResults, updateResults, deleteResults }: EditResponse) {
  return [addResults, updateResults, deleteResults].flatMap((list) => list ?? [])
}

/** Whether edits may have been saved in spite of an error. Only an error from the service itself rules that out. */
export function isOutcomeUnknown(error: unknown): boolean {
  const code = error instanceof ServiceError ? Number(error.code) : Number.NaN
  return !(code >= 400 && code < 500)
}
