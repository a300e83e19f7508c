/** A record's cells by column name, without surrounding spaces. */
export type Row = Record<string, string | undefined>

interface CoordinateColumns {
  latitude?: string
  longitude?: string
}

/**
 * Lowercase names of columns with coordinates, the most reliable first. `x` and `y` come last, because they are in
 * meters if the table also has columns in degrees.
 */
export const latitudeNames = [
  ...['lat', 'latitude', 'latitud', 'latitudine'],
  ...['y', 'ycoord', 'y_coord', 'ycoordinate', 'y_coordinate', 'breite'],
]
export const longitudeNames = [
  ...['lon', 'long', 'lng', 'longitude', 'longitud', 'longitudine'],
  ...['x', 'xcoord', 'x_coord', 'xcoordinate', 'x_coordinate', 'länge', 'laenge'],
]

/** The columns with a table's coordinates, judging by their names. */
export function findCoordinateColumns(columns: string[]): CoordinateColumns {
  const findColumn = (names: string[]) =>
    names.flatMap((name) => columns.find((column) => column.toLowerCase() === name) ?? [])[0]
  const latitude = findColumn(latitudeNames)
  // Next to "LATITUDE" or "Y", a column "LONG" or "LONGITUD" can be the length of a wall or a street.
  const counterpart = latitude?.toLowerCase().replace(/^lati/, 'longi').replace(/^y/, 'x')
  const isCounterpart = (name: string) => name === counterpart
  return { latitude, longitude: findColumn([...longitudeNames.filter(isCounterpart), ...longitudeNames]) }
}

/** The largest number that a column with degrees can contain. */
export function maxValueIn(column: string, { latitude, longitude }: CoordinateColumns): number | undefined {
  return column === latitude ? 90 : column === longitude ? 180 : undefined
}

/** A record's location in degrees. Null if its coordinates are missing or make no sense. */
export function locationIn(
  row: Row,
  { latitude, longitude }: CoordinateColumns,
): { x: number; y: number } | null {
  const coordinates = latitude && longitude ? coordinatesIn(row[latitude], row[longitude]) : 'missing'
  if (typeof coordinates === 'string') return null
  const [x, y] = coordinates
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
