/**
 * The URL of a tile, from a template. A service may have its own names for levels, such as "EPSG:3857:5", or start
 * counting at its first level with tiles.
 */
export default function tileUrl(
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
  return template.replace(/\{(\w+)\}/g, (match, placeholder: string) =>
    String(values[placeholder.toLowerCase()] ?? match),
  )
}

/** One digit per level: the quarter of the tile above, plus 1 for the right half and 2 for the lower half. */
function quadkeyOf(level: number, row: number, column: number): string {
  return Array.from({ length: level }, (_, index) => {
    const bit = 2 ** (level - 1 - index)
    return (column & bit ? 1 : 0) + (row & bit ? 2 : 0)
  }).join('')
}
