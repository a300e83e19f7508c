import { abortable } from '../../deferredUtils'
import type Graphic from '../../graphic'
import RelationshipQuery from '../../tasks/RelationshipQuery'
import type FeatureLayer from '../FeatureLayer'

/** All records that belong to features, by the ids of these, however few the service hands out at once. */
export default async function readRelated(
  layer: FeatureLayer,
  query: Partial<RelationshipQuery>,
  signal: AbortSignal,
): Promise<Map<string, Graphic[]>> {
  const found = new Map<string, Graphic[]>()
  for (let start = 0, isMore = true; isMore; ) {
    const page = Object.assign(new RelationshipQuery(), query, start && { start })
    const sets = Object.entries(await abortable(layer.queryRelatedFeatures(page), signal))
    const first = sets.find(([, { features }]) => features.length)
    // A service that doesn't know pages would answer the first one for ever.
    if (!first || isSameRecord(first[1].features[0]!, found.get(first[0])?.[0])) break
    for (const [id, { features }] of sets) {
      found.set(id, [...(found.get(id) ?? []), ...features])
      start += features.length
    }
    isMore = sets.some(([, { exceededTransferLimit }]) => exceededTransferLimit)
  }
  return found
}

function isSameRecord(a: Graphic, b?: Graphic): boolean {
  return JSON.stringify(a.attributes) === JSON.stringify(b?.attributes)
}
