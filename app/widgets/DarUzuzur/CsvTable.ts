import { findCoordinateColumns, maxValueIn } from 'rules/places/table'
import readColumns, { type ColumnInput, type Column as ColumnReader } from 'rules/tables/readColumns'

/** A column of the file. Its name is unique, but its title may not be. */
export interface Column {
  name: string
  title: string
  values: ColumnReader
}

/** The rows of a file, with unique names for its columns. */
export default class CsvTable {
  readonly columns: Column[]

  /**
   * `getDefaultTitle` returns a title for a column without a heading. Columns can't have the names in `reservedNames`.
   */
  constructor(
    heading: string[],
    private records: string[][],
    separator: string,
    getDefaultTitle: (columnNumber: number) => string,
    reservedNames: Iterable<string>,
  ) {
    const names = new Set(reservedNames)
    /** The last number for each title. Without it, thousands of columns with the same title would each count from 2. */
    const counts = new Map<string, number>()
    const width = records.reduce((max, { length }) => Math.max(max, length), heading.length)
    const coordinateColumns = findCoordinateColumns(heading)
    const columnInputs = Array.from({ length: width }, (_, index) => ({
      values: records.flatMap((record) => record[index] || []),
      maxValue: maxValueIn(heading[index] ?? '', coordinateColumns),
    }))
    this.columns = readColumns(columnInputs, separator).map((reader, index) => {
      const title = heading[index] || getDefaultTitle(index + 1)
      let name = title
      let count = counts.get(title) ?? 1
      while (names.has(name)) name = `${title} ${++count}`
      counts.set(title, count)
      names.add(name)
      return { name, title, values: mustStayText(columnInputs[index]!, reader) ? textReader : reader }
    })
  }

  get length(): number {
    return this.records.length
  }

  cell(row: number, column: number): string | undefined {
    return this.records[row]![column]
  }

  attributesOf(row: number): Record<string, string | number | null> {
    return Object.fromEntries(
      this.columns.map(({ name, values }, index) => [name, values.read(this.cell(row, index))]),
    )
  }

  /** The original texts of the file. */
  textsOf(row: number): Record<string, string | undefined> {
    return Object.fromEntries(this.columns.map(({ name }, index) => [name, this.cell(row, index)]))
  }

  /** The columns with the coordinates, found by their titles, ignoring case. -1 if there is none. */
  findCoordinateColumns(
    latitudes: string[],
    longitudes: string[],
    isInDegrees: boolean,
  ): [latitude: number, longitude: number] {
    const [isLatitude, isLongitude] = [latitudes, longitudes].map((names) => {
      const titles = new Set(names.map((name) => name.trim().toLowerCase()))
      return (title: string) => titles.has(title.toLowerCase())
    })
    const titles = this.columns.map(({ title }) => title)
    const { latitude: lat, longitude: lon } = isInDegrees ? findCoordinateColumns(titles) : {}
    // Prefer names such as "lat" and "lon", because "Länge" before them is the length of a street. Don't prefer "X" and
    // "Y", which can be in meters next to "Länge" and "Breite" in degrees.
    if (lat && lon && isLatitude!(lat) && isLongitude!(lon) && !/^y/i.test(lat) && !/^x/i.test(lon))
      return [titles.indexOf(lat), titles.indexOf(lon)]
    let [latitude, longitude] = [-1, -1]
    for (const [index, { title }] of this.columns.entries()) {
      if (isLatitude!(title)) latitude = index
      if (isLongitude!(title)) longitude = index
      if (latitude >= 0 && longitude >= 0) break
    }
    return [latitude, longitude]
  }
}

const textReader: ColumnReader = { kind: 'text', read: (cell) => cell || null }

/**
 * Whether a column has to stay text, because its numbers couldn't be written back unchanged, such as 12E4 or 1.10.
 * Coordinates and amounts are always numbers.
 */
function mustStayText({ values, maxValue }: ColumnInput, { read }: ColumnReader): boolean {
  const digitsOf = (value: unknown) => String(value).replace(/\D/g, '')
  if (maxValue || values.some((cell) => /\d[.,]\d{3}[.,]/.test(cell))) return false
  return values.some((cell) => /e/i.test(cell) || digitsOf(read(cell)) !== digitsOf(cell))
}
