import kindOf from 'rules/fields/fieldKinds'
import { fieldOf } from 'rules/fields/getCodedValueName'
import { findCoordinateColumns, locationIn, maxValueIn, type Row } from 'rules/places/table'
import readColumns, { type Column, type Kind } from 'rules/tables/readColumns'
import readMoment from 'rules/time/readMoment'
import type { Attributes } from '../../graphic'
import { unreadableMessage } from '../../io/readResponse'
import { ServiceError } from '../../request'
import type { FieldJSON } from '../Field'
import type { FeatureCollectionJSON, LayerDefinitionJSON } from '../features/description'
import readRows, { detectSeparator, UnclosedQuoteError } from './readRows'

/** How a web map describes a CSV file. */
export interface CsvDescription {
  /** Detected from the heading by default. */
  columnDelimiter?: string | null
  /** The columns with the coordinates. By default, columns with common names are used. */
  locationInfo?: { latitudeFieldName?: string; longitudeFieldName?: string } | null
  layerDefinition?: LayerDefinitionJSON | null
}

const separators = [',', '\t', ';', '|']
const types = { number: 'Double', date: 'Date', text: 'String' }
const textColumn: Column = { kind: 'text', read: (cell) => cell || null }

/**
 * The records of a CSV file as features. What is detected about its columns is added to `detectedColumns`, and still
 * applies when the file is read again.
 */
export default function readCsv(
  text: string,
  description: CsvDescription,
  detectedColumns: Map<string, Column>,
): FeatureCollectionJSON {
  const { columnDelimiter, locationInfo, layerDefinition } = description
  // Names in quotation marks may contain other separators.
  const separator = columnDelimiter || detectSeparator(text.replace(/"[^"]*"/g, ''), separators)
  const [heading = [], ...records] = readCells(text, separator)
  const names: string[] = []
  for (const title of heading) names.push(title && createUniqueName(title, (name) => names.includes(name)))
  const columns = names.filter((name) => name)
  const rows = records.map(
    (cells): Row => Object.fromEntries(names.map((name, index) => [name, cells[index]])),
  )
  if (!columns.length) throw new ServiceError('The file is empty.')
  const commonColumns = findCoordinateColumns(columns)
  const findColumn = (coordinate: keyof typeof commonColumns) => {
    const specifiedName = locationInfo?.[`${coordinate}FieldName`]
    const column = specifiedName
      ? (columns.find((name) => name === specifiedName) ??
        columns.find((name) => isSameName(name, specifiedName)))
      : commonColumns[coordinate]
    if (column) return column
    const columnList = columns.slice(0, 10).join(', ')
    throw new ServiceError(
      specifiedName
        ? `The file has no column "${specifiedName}". Its columns are: ${columnList}.`
        : `The file has no columns for latitude and longitude. Its columns are: ${columnList}.`,
    )
  }
  const coordinateColumns = { latitude: findColumn('latitude'), longitude: findColumn('longitude') }
  const definitions = columns.map((name) => {
    const field = fieldOf(layerDefinition?.fields, name)
    // The definition of "NAME" doesn't apply to "name" if the file has both.
    return field && (field.name === name || !columns.includes(field.name)) ? field : undefined
  })
  const columnCells = columns.map((name, index) => ({
    values: rows.flatMap((row) => row[name] || []),
    maxValue: maxValueIn(name, coordinateColumns),
    kind: toKind(definitions[index]?.type),
    ...detectedColumns.get(name),
  }))
  const columnTypes = readColumns(columnCells, separator)
  for (const [index, name] of columns.entries()) {
    const { values } = columnCells[index]!
    if (values.length) detectedColumns.set(name, columnTypes[index]!)
    // Without a declared type, numbers with a leading zero may be postal codes. Read them as text this time only: the
    // next version of the file may have numbers again.
    if (!definitions[index]?.type && values.some((cell) => /^0\d+$/.test(cell)))
      columnTypes[index] = textColumn
  }
  const fields = columns.map((name, index): FieldJSON => {
    const type = `corvaneFieldType${types[columnTypes[index]!.kind]}`
    return { alias: name, type, ...definitions[index], name }
  })
  const getValue = (row: Row, index: number) => {
    const cell = row[columns[index]!]
    const hasType = !!definitions[index]?.type
    // A column that was detected as numbers may contain text in a later version of the file, such as a phone number with
    // spaces: keep it.
    if (!hasType && cell && /\d[\s'’]\d/.test(cell)) return cell
    const value = columnTypes[index]!.read(cell)
    if (columnTypes[index]!.kind === 'date' && value) return readMoment(String(value))
    return value ?? ((!hasType && cell) || null)
  }
  const idField = createUniqueName('OBJECTID', (name) => columns.some((column) => isSameName(column, name)))
  const features = rows.map((row, index) => {
    const attributes: Attributes = { [idField]: index + 1 }
    for (const [index, name] of columns.entries()) attributes[name] = getValue(row, index)
    const point = locationIn(row, coordinateColumns)
    return { attributes, geometry: point && { ...point, spatialReference } }
  })
  if (rows.length && !features.some(({ geometry }) => geometry))
    throw new ServiceError(
      `The columns "${coordinateColumns.latitude}" and "${coordinateColumns.longitude}" don’t contain coordinates in degrees.`,
    )
  const geometryType = 'corvaneGeometryPoint' as const
  return {
    layerDefinition: {
      ...layerDefinition,
      type: 'Feature Layer',
      geometryType,
      spatialReference,
      objectIdField: idField,
      fields: [{ name: idField, alias: idField, type: 'corvaneFieldTypeOID' }, ...fields],
      extent: extentOf(features.flatMap(({ geometry }) => geometry ?? [])),
    },
    featureSet: { geometryType, spatialReference, features },
  }
}

const spatialReference = { wkid: 4326 }

function toKind(type?: string | null): Kind | undefined {
  if (!type) return
  const kind = kindOf(type)
  return kind === 'number' || kind === 'date' ? kind : 'text'
}

/** The rows that aren't empty. */
function readCells(text: string, separator: string): string[][] {
  try {
    const rows = readRows(text, separator, true).map((row) => row.map((cell) => cell.trim()))
    const isTruncated =
      rows.length > 0 &&
      rows.at(-1)!.length < rows[0]!.length &&
      !text.slice(text.trimEnd().length).includes('\n')
    if (!isTruncated) return rows.filter((row) => row.some((cell) => cell))
  } catch (error) {
    if (!(error instanceof UnclosedQuoteError)) throw error
  }
  throw new ServiceError(unreadableMessage)
}

function isSameName(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase()
}

function createUniqueName(name: string, isTaken: (name: string) => boolean): string {
  let unique = name
  for (let count = 1; isTaken(unique); count++) unique = `${name}_${count}`
  return unique
}

function extentOf(points: { x: number; y: number }[]) {
  if (!points.length) return null
  const box = { xmin: 180, ymin: 90, xmax: -180, ymax: -90, spatialReference }
  for (const { x, y } of points) {
    box.xmin = Math.min(box.xmin, x)
    box.ymin = Math.min(box.ymin, y)
    box.xmax = Math.max(box.xmax, x)
    box.ymax = Math.max(box.ymax, y)
  }
  return box
}
