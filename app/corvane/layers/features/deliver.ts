import type Graphic from '../../graphic'
import { unreadable } from '../../io/answer'
import ServiceError from '../../io/ServiceError'
import type FeatureLayer from '../FeatureLayer'
import {
  done,
  findAdded,
  findArrived,
  forget,
  isOnItsWay,
  keepId,
  mayHaveArrived,
  traceAll,
  traceOf,
} from './arrivals'
import { type EditAnswer, type EditOptions, type Edits, type Stored, sendEdits } from './edits'
import idOf from './idOf'
import readStored from './readStored'

/** How often edits are checked and sent again if others keep changing the same features. */
const mostTries = 5

/** Sends edits to the service. An earlier attempt without a response may have been saved, so this is checked first. */
export default async function deliver(
  layer: FeatureLayer,
  edits: Edits,
  options?: EditOptions,
): Promise<EditAnswer> {
  const graphics = [...edits.adds, ...edits.deletes]
  const isRepeated = graphics.length > 0 && graphics.every(isOnItsWay)
  let answer = isRepeated ? await findArrived(layer, edits) : null
  if (!answer) await traceAll(layer, edits.adds)
  for (let tries = 0; !answer || (hasFailedBy(answer, 412) && tries < mostTries); tries++) {
    const stored = (await options?.check?.()) ?? null
    try {
      answer = await sendRest(layer, edits, options, stored)
    } catch (error) {
      if (isUnanswered(error)) for (const graphic of graphics) mayHaveArrived(graphic)
      throw error
    }
  }
  // The first attempt may have been saved after the check above, so check again.
  if (isRepeated && isRefused(answer)) answer = (await findArrived(layer, edits)) ?? answer
  if (isRefused(answer)) return answer
  graphics.forEach(forget)
  for (const graphic of edits.deletes) keepId(layer, graphic)
  return answer
}

/**
 * Sends the edits that are still needed. If someone else has already deleted a feature, that counts as success. So does
 * a feature that someone else has already restored: it is in `there`.
 */
async function sendRest(
  layer: FeatureLayer,
  edits: Edits,
  options: EditOptions | undefined,
  stored: Stored | null,
  there = new Map<Graphic, Graphic>(),
): Promise<EditAnswer> {
  const { adds, deletes } = edits
  const isGone = (graphic: Graphic) => stored?.has(idOf(graphic, layer)) === false
  const rest = {
    ...edits,
    adds: adds.filter((graphic) => !there.has(graphic)),
    deletes: deletes.filter((graphic) => !isGone(graphic)),
  }
  const isLeft = Object.values(rest).some((graphics) => graphics.length)
  const answer = isLeft ? await sendEdits(layer, rest, options, await globalIdsOf(layer, rest), stored) : {}
  // Edits that the response doesn't mention may have been saved.
  if (!tellsOf(rest, answer)) throw new Error(unreadable)
  if (!there.size && hasFailedBy(answer, 409)) {
    for (const graphic of layer.takesGlobalIds ? adds : []) {
      const feature = await findAdded(layer, graphic)
      if (feature) there.set(graphic, feature)
    }
    if (there.size) return sendRest(layer, edits, options, stored, there)
  }
  // Others may have changed the features since.
  if (there.size) layer.refresh()
  const [added, deleted] = [answer.addResults, answer.deleteResults].map((results) => [...(results ?? [])])
  return {
    ...answer,
    addResults: adds.map((graphic) =>
      there.has(graphic) ? done(layer, there.get(graphic)!) : added!.shift()!,
    ),
    deleteResults: deletes.map((graphic) => (isGone(graphic) ? done(layer, graphic) : deleted!.shift()!)),
  }
}

/** If new features are sent with global IDs, all other features of the edit have to be identified by theirs, too. */
async function globalIdsOf(
  layer: FeatureLayer,
  { adds, updates, deletes }: Edits,
): Promise<Map<Graphic, unknown> | null> {
  const { takesGlobalIds, objectIdField, globalIdField } = layer
  if (!takesGlobalIds || !adds.length) return null
  const others = [...updates, ...deletes]
  const objectIds = others.map((graphic) => idOf(graphic, layer))
  const outFields = [objectIdField, globalIdField]
  const stored = await readStored(layer, { objectIds, outFields, returnGeometry: false })
  const ids = objectIds.map((id) => stored.get(id)?.attributes[globalIdField] ?? id)
  const all = [...adds.map((graphic) => traceOf(layer, graphic)), ...ids]
  return new Map([...adds, ...others].map((graphic, index) => [graphic, all[index]]))
}

function isRefused(answer: EditAnswer): boolean {
  return resultsIn(answer).some((result) => !result?.success)
}

function tellsOf({ adds, updates, deletes }: Edits, answer: EditAnswer): boolean {
  const { addResults, updateResults, deleteResults } = answer
  const results = [addResults, updateResults, deleteResults]
  return [adds, updates, deletes].every(({ length }, index) => length <= (results[index]?.length ?? 0))
}

/** Whether nothing was saved, and the code is among the reasons. */
function hasFailedBy(answer: EditAnswer, code: number): boolean {
  const results = resultsIn(answer)
  return results.every((result) => !result?.success) && results.some((result) => result?.error?.code === code)
}

function resultsIn({ addResults, updateResults, deleteResults }: EditAnswer) {
  return [addResults, updateResults, deleteResults].flatMap((list) => list ?? [])
}

/** Whether edits may have been saved in spite of an error. Only an error from the service itself rules that out. */
export function isUnanswered(error: unknown): boolean {
  const code = error instanceof ServiceError ? Number(error.code) : Number.NaN
  return !(code >= 400 && code < 500)
}
