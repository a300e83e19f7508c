import { zipSync } from 'fflate'

interface Column {
  name: string
  /** For example, C for text, N for numbers, D for dates, or L for yes or no. */
  kind: string
  length: number
  cells: (string | Uint8Array)[]
}

interface ShapefileOptions {
  points: [x: number, y: number][]
  /** The values of the field NAME, in any encoding. */
  names?: Uint8Array[]
  columns?: Column[]
  /** The indexes of records that are marked as deleted. */
  deleted?: number[]
  reference?: string
  codePage?: string
  /** The extensions of missing parts. */
  without?: string[]
}

/** Creates a zipped shapefile of points, like other programs do. */
export default function shapefile({
  points,
  names = [],
  columns = [{ name: 'NAME', kind: 'C', length: 20, cells: names }],
  deleted = [],
  reference,
  codePage,
  without = [],
}: ShapefileOptions): Uint8Array {
  const shapes = new DataView(new ArrayBuffer(100 + points.length * 28))
  shapes.setInt32(0, 9994)
  shapes.setInt32(24, shapes.byteLength / 2)
  shapes.setInt32(28, 1000, true)
  shapes.setInt32(32, 1, true)
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)]
  const bounds = [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)]
  for (const [index, side] of bounds.entries()) shapes.setFloat64(36 + index * 8, side, true)
  for (const [index, [x, y]] of points.entries()) {
    const at = 100 + index * 28
    shapes.setInt32(at, index + 1)
    shapes.setInt32(at + 4, 10)
    shapes.setInt32(at + 8, 1, true)
    shapes.setFloat64(at + 12, x, true)
    shapes.setFloat64(at + 20, y, true)
  }
  const start = 33 + columns.length * 32
  const length = columns.reduce((sum, column) => sum + column.length, 1)
  const count = columns[0].cells.length
  const table = new Uint8Array(start + count * length + 1)
  const header = new DataView(table.buffer)
  table[0] = 3
  header.setUint32(4, count, true)
  header.setUint16(8, start, true)
  header.setUint16(10, length, true)
  table[start - 1] = 13
  table.fill(32, start)
  for (const index of deleted) table[start + index * length] = 42
  let from = start + 1
  for (const [columnIndex, column] of columns.entries()) {
    const at = 32 + columnIndex * 32
    table.set(Buffer.from(column.name).subarray(0, 10), at)
    table[at + 11] = column.kind.charCodeAt(0)
    table[at + 16] = column.length
    for (const [index, cell] of column.cells.entries()) table.set(Buffer.from(cell), from + index * length)
    from += column.length
  }
  const parts: Record<string, Uint8Array> = { shp: new Uint8Array(shapes.buffer), dbf: table }
  if (reference) parts.prj = Buffer.from(reference)
  if (codePage) parts.cpg = Buffer.from(codePage)
  const included = Object.entries(parts).filter(([ending]) => !without.includes(ending))
  return zipSync(Object.fromEntries(included.map(([ending, data]) => [`stops/stops.${ending}`, data])))
}

export const utm14 =
  'PROJCS["WGS_1984_UTM_Zone_14N",GEOGCS["GCS_WGS_1984",DATUM["D_WGS_1984",SPHEROID["WGS_1984",6378137.0,298.257223563]],PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]],PROJECTION["Transverse_Mercator"],PARAMETER["False_Easting",500000.0],PARAMETER["False_Northing",0.0],PARAMETER["Central_Meridian",-99.0],PARAMETER["Scale_Factor",0.9996],PARAMETER["Latitude_Of_Origin",0.0],UNIT["Meter",1.0]]'
