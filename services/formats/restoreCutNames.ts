import { isAscii, isUtf8 } from 'node:buffer'

/**
 * Finds names in GeoJSON that end with half a character. The text must have one character per byte. If several names
 * are the same after the cut, programs add a number, which follows that half.
 */
const cutNames =
  /"(?=[^"]{10,11}"\s*:)([^"]*?)(?:[\xc2-\xf4]|[\xe0-\xf4][\x80-\xbf]|[\xf0-\xf4][\x80-\xbf]{2})(_?\d*)"/g

/**
 * Shapefiles cut off long column names after ten bytes, even in the middle of a character, and programs copy these names
 * to GeoJSON. Returns the file without such halves if everything else is UTF-8. Other characters have to show that it
 * is, because "Université" in a Western encoding looks like a cut name.
 */
export default function restoreCutNames(data: Uint8Array): Uint8Array {
  if (isUtf8(data)) return data
  const text = Buffer.from(data).toString('latin1')
  if (text.search(cutNames) < 0) return data
  const usedNames = new Set<string>()
  for (const [name] of text.matchAll(/"[^"]{0,20}"(?=\s*:)/g)) usedNames.add(name)
  const restoredNames = new Map<string, string>()
  let number = 1
  const restored = text.replace(cutNames, (cutName, start, end) => {
    const restoredName = restoredNames.get(cutName)
    if (restoredName) return restoredName
    let name = `"${start}${end}"`
    // Columns whose names differ only in the removed halves must stay separate.
    while (usedNames.has(name)) name = `"${start}${end}_${++number}"`
    usedNames.add(name)
    restoredNames.set(cutName, name)
    return name
  })
  const restoredData = Buffer.from(restored, 'latin1')
  return isUtf8(restoredData) && !isAscii(restoredData) ? restoredData : data
}
