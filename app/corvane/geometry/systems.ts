import type { SpatialReferenceJSON } from '../SpatialReference'

/** Ids that name the same coordinate system, by the one that stands for all. */
const synonyms: Record<number, number> = {
  102100: 3857,
  102113: 3857,
  900913: 3857,
  3785: 3857,
  104115: 4326,
  // The register has another name for this datum today, and the way from there only by that.
  4317: 4179,
  31700: 3844,
}

export function standardWkid(system: SpatialReferenceJSON): number | undefined {
  const wkid = system.latestWkid ?? system.wkid ?? idInText(system.wkt)
  return wkid == null ? undefined : (synonyms[wkid] ?? wkid)
}

export function isSameSystem(a: SpatialReferenceJSON, b: SpatialReferenceJSON): boolean {
  const [first, second] = [standardWkid(a), standardWkid(b)]
  if (first != null || second != null) return first === second
  return !!a.wkt && a.wkt === b.wkt
}

/** The id of a system given as text: the one that it names itself, or that of the two everybody uses. */
function idInText(wkt: string | undefined): number | undefined {
  if (!wkt) return
  const [, id] = /(?:AUTHORITY|ID)\s*\[\s*"\w+"\s*,\s*"?(\d+)"?\s*\]\s*\]\s*$/i.exec(wkt) ?? []
  if (id) return Number(id)
  if (/^\s*PROJCS\s*\[\s*"WGS_1984_Web_Mercator(_Auxiliary_Sphere)?"/i.test(wkt)) return 3857
  return /^\s*GEOGCS\s*\[\s*"(GCS_WGS_1984|WGS 84)"/i.test(wkt) ? 4326 : undefined
}
