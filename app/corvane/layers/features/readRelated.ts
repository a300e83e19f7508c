import { abortable } from '../../deferredUtils'
import type Graphic from '../../graphic'
import RelationshipQuery from '../../tasks/RelationshipQuery'
import type FeatureLayer from '../FeatureLayer'

export interface RelatedRecordsResult {
  /** The related records, by the IDs of the features that they belong to. */
  records: Map<string, Graphic[]>
  /** Whether the service returned all records. */
  isComplete: boolean
}

/** Reads all records that are related to features, no matter how few the service returns at a time. */
export default async function readRelated(
  layer: FeatureLayer,
  query: Partial<RelationshipQuery>,
  signal: AbortSignal,
): Promise<RelatedRecordsResult> {
  const records: RelatedRecordsResult['records'] = new Map()
  for (let start = 0, hasMore = true; hasMore; ) {
    const page = Object.assign(new RelationshipQuery(), query, start && { start })
    const sets = Object.entries(await abortable(layer.queryRelatedFeatures(page), signal))
    const first = sets.find(([, { features }]) => features.length)
    if (!first) break
    // A service without paging always returns the first page. For fewer features, all records may fit on it.
    if (isSameRecord(first[1].features[0]!, records.get(first[0])?.[0])) {
      const ids = query.objectIds ?? []
      const middle = ids.length >> 1
      if (!middle) return { records, isComplete: false }
      const halves: RelatedRecordsResult[] = []
      for (const objectIds of [ids.slice(0, middle), ids.slice(middle)])
        halves.push(await readRelated(layer, { ...query, objectIds }, signal))
      return {
        records: new Map(halves.flatMap((half) => [...half.records])),
        isComplete: halves.every((half) => half.isComplete),
      }
    }
    let size = 0
    for (const [id, { features }] of sets) {
      records.set(id, [...(records.get(id) ?? []), ...features])
      size += features.length
    }
    start += size
    const exceeded = sets.map(([, { exceededTransferLimit }]) => exceededTransferLimit)
    hasMore = exceeded.includes(true) || (!exceeded.includes(false) && size >= layer.maxRecordCount)
  }
  return { records, isComplete: true }
}

function isSameRecord(a: Graphic, b?: Graphic): boolean {
  return JSON.stringify(a.attributes) === JSON.stringify(b?.attributes)
}
