import { abortable } from '../../deferredUtils'
import type Graphic from '../../graphic'
import RelationshipQuery from '../../tasks/RelationshipQuery'
import type FeatureLayer from '../FeatureLayer'

export interface Related {
  /** The related records, by the IDs of the features that they belong to. */
  records: Map<string, Graphic[]>
  /** Whether the service returned all records. */
  isWhole: boolean
}

/** Reads all records that are related to features, no matter how few the service returns at a time. */
export default async function readRelated(
  layer: FeatureLayer,
  query: Partial<RelationshipQuery>,
  signal: AbortSignal,
): Promise<Related> {
  const records: Related['records'] = new Map()
  for (let start = 0, isMore = true; isMore; ) {
    const page = Object.assign(new RelationshipQuery(), query, start && { start })
    const sets = Object.entries(await abortable(layer.queryRelatedFeatures(page), signal))
    const first = sets.find(([, { features }]) => features.length)
    if (!first) break
    // A service without paging would return the first page forever. Fewer features may have all their records on it.
    if (isSameRecord(first[1].features[0]!, records.get(first[0])?.[0])) {
      const ids = query.objectIds ?? []
      const middle = ids.length >> 1
      if (!middle) return { records, isWhole: false }
      const halves: Related[] = []
      for (const objectIds of [ids.slice(0, middle), ids.slice(middle)])
        halves.push(await readRelated(layer, { ...query, objectIds }, signal))
      return {
        records: new Map(halves.flatMap((half) => [...half.records])),
        isWhole: halves.every((half) => half.isWhole),
      }
    }
    let size = 0
    for (const [id, { features }] of sets) {
      records.set(id, [...(records.get(id) ?? []), ...features])
      size += features.length
    }
    start += size
    const told = sets.map(([, { exceededTransferLimit }]) => exceededTransferLimit)
    isMore = told.includes(true) || (!told.includes(false) && size >= layer.maxRecordCount)
  }
  return { records, isWhole: true }
}

function isSameRecord(a: Graphic, b?: Graphic): boolean {
  return JSON.stringify(a.attributes) === JSON.stringify(b?.attributes)
}
