import { abortable } from '../../deferredUtils'
import type Graphic from '../../graphic'
import Incomplete from '../../io/Incomplete'
import RelationshipQuery from '../../tasks/RelationshipQuery'
import type FeatureLayer from '../FeatureLayer'

/**
 * All records that belong to features, by the ids of these, however few the service hands out at once. Where it keeps
 * some back, this fails, and `found` has the others.
 */
export default async function readRelated(
  layer: FeatureLayer,
  query: Partial<RelationshipQuery>,
  signal: AbortSignal,
  found = new Map<string, Graphic[]>(),
): Promise<Map<string, Graphic[]>> {
  for (let start = 0, isMore = true; isMore; ) {
    const page = Object.assign(new RelationshipQuery(), query, start && { start })
    const sets = Object.entries(await abortable(layer.queryRelatedFeatures(page), signal))
    const first = sets.find(([, { features }]) => features.length)
    if (!first) break
    // A service that doesn't know pages would answer the first one for ever.
    if (isSameRecord(first[1].features[0]!, found.get(first[0])?.[0]))
      return readHalves(layer, query, signal, found)
    let size = 0
    for (const [id, { features }] of sets) {
      found.set(id, [...(found.get(id) ?? []), ...features])
      size += features.length
    }
    start += size
    const told = sets.map(([, { exceededTransferLimit }]) => exceededTransferLimit)
    isMore = told.includes(true) || (!told.includes(false) && size >= layer.maxRecordCount)
  }
  return found
}

/** Fewer features may have no more than comes at once. */
async function readHalves(
  layer: FeatureLayer,
  query: Partial<RelationshipQuery>,
  signal: AbortSignal,
  found: Map<string, Graphic[]>,
): Promise<Map<string, Graphic[]>> {
  const ids = query.objectIds ?? []
  if (ids.length < 2) throw new Incomplete()
  for (const id of ids) found.delete(String(id))
  const middle = ids.length >> 1
  let isWhole = true
  for (const objectIds of [ids.slice(0, middle), ids.slice(middle)])
    await readRelated(layer, { ...query, objectIds }, signal, found).catch((error) => {
      if (!(error instanceof Incomplete)) throw error
      isWhole = false
    })
  if (!isWhole) throw new Incomplete()
  return found
}

function isSameRecord(a: Graphic, b?: Graphic): boolean {
  return JSON.stringify(a.attributes) === JSON.stringify(b?.attributes)
}
