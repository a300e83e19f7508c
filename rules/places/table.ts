/** A record's cells by the names of their columns, without blanks around them. */
export type Row = Record<string, string | undefined>

interface PlaceColumns {
  latitude?: string
  longitude?: string
}

/** What such columns are called, in lower case. The surest come first: beside degrees, `x` and `y` are metres. */
export const latitudes = [
  ...['lat', 'latitude', 'latitud', 'latitudine'],
  ...['y', 'ycoord', 'y_coord', 'ycoordinate', 'y_coordinate', 'breite'],
]
export const longitudes = [
  ...['lon', 'long', 'lng', 'longitude', 'longitud', 'longitudine'],
  ...['x', 'xcoord', 'x_coord', 'xcoordinate', 'x_coordinate', 'länge', 'laenge'],
]

/** The columns that tell where a table's records lie, as far as their names show it. */
export function placeColumns(columns: string[]): PlaceColumns {
  const named = (names: string[]) =>
    names.flatMap((name) => columns.find((column) => column.toLowerCase() === name) ?? [])[0]
  return { latitude: named(latitudes), longitude: named(longitudes) }
}

/** The most that a column's numbers can be, where they are degrees. */
export function mostIn(column: string, { latitude, longitude }: PlaceColumns): number | undefined {
  return column === latitude ? 90 : column === longitude ? 180 : undefined
}

/** Where a record lies, in degrees. One that doesn't say, or says nonsense, is a record without a place. */
export function placeIn(row: Row, { latitude, longitude }: PlaceColumns): { x: number; y: number } | null {
  const place = latitude && longitude ? coordinatesIn(row[latitude], row[longitude]) : 'missing'
  if (typeof place === 'string') return null
  const [x, y] = place
  return Math.abs(x) <= 180 && Math.abs(y) <= 90 ? { x, y } : null
}

/** The numbers in the cells of a record's latitude and longitude, or why there are none. */
export function coordinatesIn(
  latitude: string | undefined,
  longitude: string | undefined,
): [x: number, y: number] | 'missing' | 'noNumber' {
  if (!latitude?.trim() || !longitude?.trim()) return 'missing'
  const [x, y] = [numberIn(longitude), numberIn(latitude)]
  return Number.isNaN(x) || Number.isNaN(y) ? 'noNumber' : [x, y]
}

/** Of a whole cell; many countries write a comma before the decimals. */
function numberIn(cell: string): number {
  return Number(cell.replace(/^([+-]?\d*),(\d+)$/, '$1.$2'))
}
