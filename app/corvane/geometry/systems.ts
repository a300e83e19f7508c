import type { SpatialReferenceJSON } from '../SpatialReference'

/** Ids that name the same coordinate system, by the one that stands for all. */
const synonyms: Record<number, number> = { 102100: 3857, 102113: 3857, 900913: 3857, 104115: 4326 }

export function standardWkid(system: SpatialReferenceJSON): number | undefined {
  const wkid = system.latestWkid ?? system.wkid
  return wkid == null ? undefined : (synonyms[wkid] ?? wkid)
}

export function isSameSystem(a: SpatialReferenceJSON, b: SpatialReferenceJSON): boolean {
  const [first, second] = [standardWkid(a), standardWkid(b)]
  if (first != null || second != null) return first === second
  return !!a.wkt && a.wkt === b.wkt
}
