import type { SpatialReferenceJSON } from '../SpatialReference'

/** IDs of systems that have several, with the ID that stands for all of them. */
const synonyms: Record<number, number> = {
  102100: 3857,
  102113: 3857,
  900913: 3857,
  3785: 3857,
  104115: 4326,
  // The official register has renamed this datum, and only has a conversion under the new name.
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

/** The ID of a system that is defined by text: the one in the text, or that of web Mercator or WGS 84. */
function idInText(wkt: string | undefined): number | undefined {
  if (!wkt) return
  const [, id] = /(?:AUTHORITY|ID)\s*\[\s*"\w+"\s*,\s*"?(\d+)"?\s*\]\s*\]\s*$/i.exec(wkt) ?? []
  if (id) return Number(id)
  if (/^\s*PROJCS\s*\[\s*"WGS_1984_Web_Mercator(_Auxiliary_Sphere)?"/i.test(wkt)) return 3857
  return /^\s*GEOGCS\s*\[\s*"(GCS_WGS_1984|WGS 84)"/i.test(wkt) ? 4326 : undefined
}
