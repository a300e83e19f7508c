import Papa from 'papaparse'
import ServiceFault from '../ServiceFault'
import { decimalSigns, numberIn, type Sign } from '../../rules/numbers/decimals'
import { readText } from './encodings'
import type { FileLayer } from './FileLayer'
import layersOf, { checkTable, mostRecords } from './layersOf'

const latitudes = /^(lat|latitude|y|y_?coord)$/i
const longitudes = /^(lon|lng|long|longitude|x|x_?coord)$/i

/** A table; its records lie on the map where two of its columns are latitudes and longitudes. */
export default function readCsv(name: string, data: Uint8Array, language?: string): FileLayer[] {
  const whole = readText(name, data, language)
  // Spreadsheets are told the separator by a line of its own.
  const [line, delimiter] = /^sep=(.)\r?\n/i.exec(whole) ?? ['']
  const text = whole.slice(line.length)
  if (text.includes('\0')) throw new ServiceFault(400, `"${name}" is no text file.`)
  checkTable(name, columnsIn(text, delimiter))
  const {
    data: rows,
    meta,
    errors,
  } = Papa.parse<Record<string, string>>(text, {
    header: true,
    skipEmptyLines: 'greedy',
    preview: mostRecords + 2,
    delimiter,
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
  checkTable(name, columns.length, rows.length)
  const [y, x] = [latitudes, longitudes].map((words) => columns.find((column) => words.test(column)))
  const signs = decimalSigns(
    columns.map((column) => ({
      values: rows.flatMap((row) => row[column]?.trim() || []),
      most: column === y ? 90 : column === x ? 180 : undefined,
    })),
    meta.delimiter,
  )
  const places = [x, y].map((column) => ({ column: column!, sign: signs[columns.indexOf(column!)] }))
  return layersOf(
    name,
    rows.map((row, index) => ({
      geometry: x && y ? pointOf(name, row, places, index) : null,
      attributes: Object.fromEntries(
        columns.map((column, place) => {
          const value = row[column]?.trim()
          const sign = signs[place]
          return [column, value && sign ? numberIn(value, sign) : value]
        }),
      ),
    })),
  )
}

/** Of the first record that says anything. */
function columnsIn(text: string, delimiter?: string): number {
  let count = 0
  Papa.parse<string[]>(text, {
    delimiter,
    skipEmptyLines: 'greedy',
    step({ data }, parser) {
      count = data.length
      parser.abort()
    },
  })
  return count
}

function pointOf(
  name: string,
  row: Record<string, string>,
  places: { column: string; sign?: Sign }[],
  index: number,
) {
  const [x, y] = places.map(({ column }) => row[column]?.trim())
  if (!x || !y) return null
  const coordinates = places.map(({ column, sign }) =>
    sign ? numberIn(row[column].trim(), sign) : Number(row[column]),
  )
  if (!(Math.abs(coordinates[0]) <= 180 && Math.abs(coordinates[1]) <= 90))
    throw new ServiceFault(
      400,
      `Record ${index + 1} of "${name}" has no longitude and latitude in degrees: ${x}, ${y}.`,
    )
  return { type: 'Point', coordinates }
}
