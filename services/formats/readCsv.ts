import Papa from 'papaparse'
import ServiceFault from '../ServiceFault'
import { decode } from './encodings'
import type { FileLayer } from './FileLayer'
import layersOf from './layersOf'

const latitudes = /^(lat|latitude|y|y_?coord)$/i
const longitudes = /^(lon|lng|long|longitude|x|x_?coord)$/i

/** A table; its records lie on the map where two of its columns are latitudes and longitudes. */
export default function readCsv(name: string, data: Uint8Array): FileLayer[] {
  const text = decode(data)
  if (text.includes('\0')) throw new ServiceFault(400, `"${name}" is no text file.`)
  const {
    data: rows,
    meta,
    errors,
  } = Papa.parse<Record<string, string>>(text, {
    ...{ header: true, skipEmptyLines: 'greedy' },
    transformHeader: (header) => header.trim(),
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

/** A number that begins with a nought, as house and parcel numbers may, is a name. */
function isNumber(text = ''): boolean {
  return /^\s*(-?(0|[1-9]\d{0,14})(\.\d+)?(e[+-]?\d{1,2})?)?\s*$/i.test(text)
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
