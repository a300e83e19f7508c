/**
 * The address that a template gives a tile. A service may call its levels by names of its own, such as "EPSG:3857:5",
 * or begin to count them where its tiles begin.
 */
export default function tileAddress(
  template: string,
  lods: { level: number; levelValue?: string | number }[],
  [level, row, column]: [level: number, row: number, column: number],
): string {
  const name = lods.find((lod) => lod.level === level)?.levelValue ?? level
  const values: Record<string, string | number> = {
    level: name,
    z: name,
    row,
    y: row,
    col: column,
    column,
    x: column,
    subdomain: 'a',
    s: 'a',
    quadkey: quadkeyOf(level, row, column),
  }
  return template.replace(/\{(\w+)\}/g, (whole, place: string) =>
    String(values[place.toLowerCase()] ?? whole),
  )
}

/** One digit for each level: the quarter of the tile above, 1 more to the right and 2 more below. */
function quadkeyOf(level: number, row: number, column: number): string {
  return Array.from({ length: level }, (_, index) => {
    const bit = 2 ** (level - 1 - index)
    return (column & bit ? 1 : 0) + (row & bit ? 2 : 0)
  }).join('')
}
