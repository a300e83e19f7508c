/** A record's cells by column name, without surrounding spaces. */
export type Row = Record<string, string | undefined>

interface PlaceColumns {
  latitude?: string
  longitude?: string
}

/** Names of such columns in lowercase, most reliable first: next to columns in degrees, `x` and `y` are in meters. */
export const latitudes = [
  ...['lat', 'latitude', 'latitud', 'latitudine'],
  ...['y', 'ycoord', 'y_coord', 'ycoordinate', 'y_coordinate', 'breite'],
]
export const longitudes = [
  ...['lon', 'long', 'lng', 'longitude', 'longitud', 'longitudine'],
  ...['x', 'xcoord', 'x_coord', 'xcoordinate', 'x_coordinate', 'länge', 'laenge'],
]

/** The columns with a table's coordinates, judging by their names. */
export function placeColumns(columns: string[]): PlaceColumns {
  const named = (names: string[]) =>
    names.flatMap((name) => columns.find((column) => column.toLowerCase() === name) ?? [])[0]
  return { latitude: named(latitudes), longitude: named(longitudes) }
}

/** The largest number that a column with degrees can contain. */
export function mostIn(column: string, { latitude, longitude }: PlaceColumns): number | undefined {
  return column === latitude ? 90 : column === longitude ? 180 : undefined
}

/** A record's location in degrees. Null if its coordinates are missing or make no sense. */
export function placeIn(row: Row, { latitude, longitude }: PlaceColumns): { x: number; y: number } | null {
  const place = latitude && longitude ? coordinatesIn(row[latitude], row[longitude]) : 'missing'
  if (typeof place === 'string') return null
  const [x, y] = place
  return Math.abs(x) <= 180 && Math.abs(y) <= 90 ? { x, y } : null
}

/** The numbers in a record's latitude and longitude cells, or why there are none. */
export function coordinatesIn(
  latitude: string | undefined,
  longitude: string | undefined,
): [x: number, y: number] | 'missing' | 'noNumber' {
  if (!latitude?.trim() || !longitude?.trim()) return 'missing'
  const [x, y] = [numberIn(longitude), numberIn(latitude)]
  return Number.isNaN(x) || Number.isNaN(y) ? 'noNumber' : [x, y]
}

/** The number in a whole cell. Many countries write a comma before the decimals. */
function numberIn(cell: string): number {
  return Number(cell.replace(/^([+-]?\d*),(\d+)$/, '$1.$2'))
}
