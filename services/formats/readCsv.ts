import Papa from 'papaparse'
import { findCoordinateColumns, locationIn, maxValueIn, type Row } from '../../rules/places/table'
import readColumns from '../../rules/tables/readColumns'
import { withoutGuard } from '../../rules/texts/formula'
import ServiceFault from '../ServiceFault'
import { readText } from './encodings'
import type { FileLayer } from './FileLayer'
import layersOf, { checkTable, maxRecords } from './layersOf'

/**
 * Reads a table. Its records are on the map if two columns contain latitudes and longitudes. Records with invalid
 * coordinates have no location, but cause an error in files that database tables are created from (`isUnlimited`).
 */
export default function readCsv(
  name: string,
  data: Uint8Array,
  language?: string,
  isUnlimited = false,
): FileLayer[] {
  const fullText = readText(name, data, language, isUnlimited)
  // A first line such as "sep=;" tells spreadsheets the separator.
  const [line, delimiter] = /^sep=(.)\r?\n/i.exec(fullText) ?? ['']
  const text = fullText.slice(line.length)
  if (text.includes('\0')) throw new ServiceFault(400, `"${name}" isn't a text file.`)
  // If only the heading ends in CRLF, the parser would treat all records as one.
  const unquoted = text.slice(0, 2 ** 20).replace(/"[^"]*"?/g, '"')
  const isOnlyHeadingInCRLF = /^[^\r]*\r\n[^\r]*$/.test(unquoted)
  const newline = isOnlyHeadingInCRLF || hasRecordsInLF(text, delimiter) ? '\n' : undefined
  checkTable(name, columnsIn(text, delimiter, newline))
  const {
    data: rows,
    meta,
    errors,
  } = Papa.parse<Row>(text, {
    header: true,
    skipEmptyLines: 'greedy',
    preview: isUnlimited ? 0 : maxRecords + 2,
    delimiter,
    newline,
    // JavaScript objects can't hold a value with this name.
    transformHeader: (header) => withoutGuard(header.trim()).replace(/^__proto__$/, 'proto'),
    transform: (cell) => withoutGuard(cell.trim()),
  })
  const quoteError = errors.find(({ type }) => type === 'Quotes')
  if (quoteError)
    throw new ServiceFault(
      400,
      `"${name}" is damaged: a quotation mark isn't closed after record ${quoteError.row ?? 0}.`,
    )
  const columns = (meta.fields ?? []).filter(Boolean)
  if (!columns.length) throw new ServiceFault(400, `"${name}" has no column names.`)
  checkTable(name, columns.length, isUnlimited ? 1 : rows.length)
  const coordinateColumns = findCoordinateColumns(columns)
  const cells = columns.map((column) => ({
    values: rows.flatMap((row) => row[column] || []),
    maxValue: maxValueIn(column, coordinateColumns),
  }))
  const readers = readColumns(cells, meta.delimiter)
  return layersOf(
    name,
    rows.map((row, index) => {
      const location = locationIn(row, coordinateColumns)
      const [latitude, longitude] = [
        row[coordinateColumns.latitude ?? ''],
        row[coordinateColumns.longitude ?? ''],
      ]
      if (
        isUnlimited &&
        !location &&
        coordinateColumns.latitude &&
        coordinateColumns.longitude &&
        (latitude || longitude)
      )
        throw new ServiceFault(
          400,
          `The coordinates of record ${index + 1} aren't in degrees (WGS 84): its latitude is "${latitude}", its longitude "${longitude}".`,
        )
      return {
        geometry: location && { type: 'Point', coordinates: [location.x, location.y] },
        attributes: Object.fromEntries(
          columns.map((column, index) => [column, readers[index].read(row[column])]),
        ),
      }
    }),
    isUnlimited,
  )
}

/**
 * Whether lines that end in LF, among others that end in CRLF, are records and not parts of cells, as in merged tables.
 * In that case, joining them gives more cells than any line has, or text after a closing quotation mark.
 */
function hasRecordsInLF(text: string, delimiter?: string): boolean {
  const masked = text.replace(/(?<![\p{L}\p{N} ])"[^"]*"?/gu, '\0')
  const [heading] = masked.split('\r\n', 1)
  const end = masked.search(/[^\r]\n/)
  if (end < heading.length || !heading.trim()) return false
  const start = masked.lastIndexOf('\r\n', end) + 2
  const lines = masked.slice(start, start + 2 ** 20)
  const separator = Papa.parse(heading, { delimiter }).meta.delimiter
  const maxCellCount = (newline: string) =>
    [heading, ...lines.split(newline)].reduce((max, line) => Math.max(max, line.split(separator).length), 0)
  // In a single column, lines before others that end in CRLF may also be parts of a cell.
  const isSingleColumn = maxCellCount('\n') === 1 && !lines.includes('\r\n')
  return masked[end] === '\0' || isSingleColumn || maxCellCount('\n') < maxCellCount('\r')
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
