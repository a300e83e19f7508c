import Papa from 'papaparse'
import { mostIn, placeColumns, placeIn, type Row } from '../../rules/places/table'
import readColumns from '../../rules/tables/readColumns'
import { withoutGuard } from '../../rules/texts/formula'
import ServiceFault from '../ServiceFault'
import { readText } from './encodings'
import type { FileLayer } from './FileLayer'
import layersOf, { checkTable, mostRecords } from './layersOf'

/**
 * Reads a table. Its records are on the map if two columns contain latitudes and longitudes. Records with invalid
 * coordinates have no location, but cause an error in files that database tables are created from (`isOwn`).
 */
export default function readCsv(
  name: string,
  data: Uint8Array,
  language?: string,
  isOwn = false,
): FileLayer[] {
  const whole = readText(name, data, language, isOwn)
  // A first line such as "sep=;" tells spreadsheets the separator.
  const [line, delimiter] = /^sep=(.)\r?\n/i.exec(whole) ?? ['']
  const text = whole.slice(line.length)
  if (text.includes('\0')) throw new ServiceFault(400, `"${name}" isn't a text file.`)
  // If only the heading ends in CRLF, the parser would treat all records as one.
  const unquoted = text.slice(0, 2 ** 20).replace(/"[^"]*"?/g, '"')
  const isHeadingAlone = /^[^\r]*\r\n[^\r]*$/.test(unquoted)
  const newline = isHeadingAlone || hasRecordsInLF(text, delimiter) ? '\n' : undefined
  checkTable(name, columnsIn(text, delimiter, newline))
  const {
    data: rows,
    meta,
    errors,
  } = Papa.parse<Row>(text, {
    header: true,
    skipEmptyLines: 'greedy',
    preview: isOwn ? 0 : mostRecords + 2,
    delimiter,
    newline,
    // JavaScript objects can't hold a value with this name.
    transformHeader: (header) => withoutGuard(header.trim()).replace(/^__proto__$/, 'proto'),
    transform: (cell) => withoutGuard(cell.trim()),
  })
  const quotes = errors.find(({ type }) => type === 'Quotes')
  if (quotes)
    throw new ServiceFault(
      400,
      `"${name}" is damaged: a quotation mark isn't closed after record ${quotes.row ?? 0}.`,
    )
  const columns = (meta.fields ?? []).filter(Boolean)
  if (!columns.length) throw new ServiceFault(400, `"${name}" has no column names.`)
  checkTable(name, columns.length, isOwn ? 1 : rows.length)
  const places = placeColumns(columns)
  const cells = columns.map((column) => ({
    values: rows.flatMap((row) => row[column] || []),
    most: mostIn(column, places),
  }))
  const read = readColumns(cells, meta.delimiter)
  return layersOf(
    name,
    rows.map((row, index) => {
      const place = placeIn(row, places)
      const [latitude, longitude] = [row[places.latitude ?? ''], row[places.longitude ?? '']]
      if (isOwn && !place && places.latitude && places.longitude && (latitude || longitude))
        throw new ServiceFault(
          400,
          `The coordinates of record ${index + 1} aren't in degrees (WGS 84): its latitude is "${latitude}", its longitude "${longitude}".`,
        )
      return {
        geometry: place && { type: 'Point', coordinates: [place.x, place.y] },
        attributes: Object.fromEntries(
          columns.map((column, index) => [column, read[index].read(row[column])]),
        ),
      }
    }),
    isOwn,
  )
}

/**
 * Whether lines that end in LF, among others that end in CRLF, are records and not parts of cells, as in merged tables.
 * In that case, joining them gives more cells than any line has, or text after a closing quotation mark.
 */
function hasRecordsInLF(text: string, delimiter?: string): boolean {
  const all = text.replace(/(?<![\p{L}\p{N} ])"[^"]*"?/gu, '\0')
  const [heading] = all.split('\r\n', 1)
  const end = all.search(/[^\r]\n/)
  if (end < heading.length || !heading.trim()) return false
  const start = all.lastIndexOf('\r\n', end) + 2
  const lines = all.slice(start, start + 2 ** 20)
  const by = Papa.parse(heading, { delimiter }).meta.delimiter
  const widest = (newline: string) =>
    [heading, ...lines.split(newline)].reduce((most, line) => Math.max(most, line.split(by).length), 0)
  // In a single column, lines before others that end in CRLF may also be parts of a cell.
  const isRest = widest('\n') === 1 && !lines.includes('\r\n')
  return all[end] === '\0' || isRest || widest('\n') < widest('\r')
}

/** The number of columns in the first record that isn't empty. */
function columnsIn(text: string, delimiter?: string, newline?: '\n'): number {
  let count = 0
  Papa.parse<string[]>(text, {
    delimiter,
    newline,
    skipEmptyLines: 'greedy',
    step({ data }, parser) {
      count = data.length
      parser.abort()
    },
  })
  return count
}
