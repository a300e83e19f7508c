import Papa from 'papaparse'
import ServiceFault from '../ServiceFault'
import { readText } from './encodings'
import type { FileLayer } from './FileLayer'
import layersOf, { checkColumns, mostRecords } from './layersOf'

const latitudes = /^(lat|latitude|y|y_?coord)$/i
const longitudes = /^(lon|lng|long|longitude|x|x_?coord)$/i

/** A table; its records lie on the map where two of its columns are latitudes and longitudes. */
export default function readCsv(name: string, data: Uint8Array): FileLayer[] {
  const text = readText(name, data)
  if (text.includes('\0')) throw new ServiceFault(400, `"${name}" is no text file.`)
  checkColumns(name, columnsIn(text))
  const {
    data: rows,
    meta,
    errors,
  } = Papa.parse<Record<string, string>>(text, {
    ...{ header: true, skipEmptyLines: 'greedy', preview: mostRecords + 2 },
    // A record can't hold a value by that name.
    transformHeader: (header) => header.trim().replace(/^__proto__$/, 'proto'),
  })
  const quotes = errors.find(({ type }) => type === 'Quotes')
  if (quotes)
    throw new ServiceFault(
      400,
      `"${name}" is broken: a quotation mark isn't closed after record ${quotes.row ?? 0}.`,
    )
  const columns = (meta.fields ?? []).filter(Boolean)
  if (!columns.length) throw new ServiceFault(400, `"${name}" has no columns with names.`)
  const numeric = new Set(columns.filter((column) => rows.every((row) => isNumber(row[column]))))
  const [y, x] = [latitudes, longitudes].map((words) => columns.find((column) => words.test(column)))
  return layersOf(
    name,
    rows.map((row, index) => ({
      geometry: x && y ? pointOf(name, row[x], row[y], index) : null,
      attributes: Object.fromEntries(
        columns.map((column) => {
          const value = row[column]?.trim()
          return [column, value && numeric.has(column) ? Number(value) : value]
        }),
      ),
    })),
  )
}

/** Of the first record that says anything. */
function columnsIn(text: string): number {
  let count = 0
  Papa.parse<string[]>(text, {
    skipEmptyLines: 'greedy',
    step({ data }, parser) {
      count = data.length
      parser.abort()
    },
  })
  return count
}

/** A number that begins with a nought, as house and parcel numbers may, is a name. */
function isNumber(text = ''): boolean {
  return /^(-?(0|[1-9]\d{0,14})(\.\d+)?(e[+-]?\d{1,2})?)?$/i.test(text.trim())
}

function pointOf(name: string, x: string | undefined, y: string | undefined, index: number) {
  if (!x?.trim() || !y?.trim()) return null
  const coordinates = [Number(x), Number(y)]
  if (!(Math.abs(coordinates[0]) <= 180 && Math.abs(coordinates[1]) <= 90))
    throw new ServiceFault(
      400,
      `Record ${index + 1} of "${name}" has no longitude and latitude in degrees: ${x}, ${y}.`,
    )
  return { type: 'Point', coordinates }
}
