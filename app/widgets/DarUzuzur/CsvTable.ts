import { mostIn, placeColumns } from 'rules/places/table'
import readColumns, { type Given, type Column as Values } from 'rules/tables/readColumns'

/** A column of the file. No two have the same name, though they may have the same title. */
export interface Column {
  name: string
  title: string
  values: Values
}

/** The rows of a file under the names of its columns. */
export default class CsvTable {
  readonly columns: Column[]

  /** `untitled` names a column without a heading by its place; `taken` are the names that it can't have. */
  constructor(
    heading: string[],
    private records: string[][],
    separator: string,
    untitled: (place: number) => string,
    taken: Iterable<string>,
  ) {
    const names = new Set(taken)
    /** By their titles, so that many of one don't each begin with the second. */
    const counts = new Map<string, number>()
    const width = records.reduce((most, { length }) => Math.max(most, length), heading.length)
    const places = placeColumns(heading)
    const cells = Array.from({ length: width }, (_, index) => ({
      values: records.flatMap((record) => record[index] || []),
      most: mostIn(heading[index] ?? '', places),
    }))
    this.columns = readColumns(cells, separator).map((found, index) => {
      const title = heading[index] || untitled(index + 1)
      let name = title
      let count = counts.get(title) ?? 1
      while (names.has(name)) name = `${title} ${++count}`
      counts.set(title, count)
      names.add(name)
      return { name, title, values: areNames(cells[index]!, found) ? text : found }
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

  /** As they stand in the file. */
  textsOf(row: number): Record<string, string | undefined> {
    return Object.fromEntries(this.columns.map(({ name }, index) => [name, this.cell(row, index)]))
  }

  /** Which columns bear the names of latitudes and longitudes, in whatever case; -1 for none. */
  findPlaces(latitudes: string[], longitudes: string[]): [latitude: number, longitude: number] {
    const [isLatitude, isLongitude] = [latitudes, longitudes].map((names) => {
      const known = new Set(names.map((name) => name.trim().toLowerCase()))
      return (title: string) => known.has(title.toLowerCase())
    })
    let [latitude, longitude] = [-1, -1]
    for (const [index, { title }] of this.columns.entries()) {
      if (isLatitude!(title)) latitude = index
      if (isLongitude!(title)) longitude = index
      if (latitude >= 0 && longitude >= 0) break
    }
    return [latitude, longitude]
  }
}

const text: Values = { kind: 'text', read: (cell) => cell || null }

/** Numbers that couldn't be written again as they were, such as 12E4 or 1.10, unless they are degrees or amounts. */
function areNames({ values, most }: Given, { read }: Values): boolean {
  const digitsOf = (value: unknown) => String(value).replace(/\D/g, '')
  if (most || values.some((cell) => /\d[.,]\d{3}[.,]/.test(cell))) return false
  return values.some((cell) => /e/i.test(cell) || digitsOf(read(cell)) !== digitsOf(cell))
}
