import kindOf from 'rules/fields/fieldKinds'
import { mostIn, placeColumns, placeIn, type Row } from 'rules/places/table'
import readColumns, { type Column, type Kind } from 'rules/tables/readColumns'
import readMoment from 'rules/time/readMoment'
import type { Attributes } from '../../graphic'
import { unreadable } from '../../io/answer'
import { ServiceError } from '../../request'
import type { FieldJSON } from '../Field'
import type { FeatureCollectionJSON, LayerDefinitionJSON } from '../features/description'
import readRows, { OpenQuote, separatorOf } from './readRows'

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
const texts: Column = { kind: 'text', read: (cell) => cell || null }

/**
 * The records of a CSV file as features. What is detected about its columns is added to `found`, and still applies when
 * the file is read again.
 */
export default function readCsv(
  text: string,
  description: CsvDescription,
  found: Map<string, Column>,
): FeatureCollectionJSON {
  const { columnDelimiter, locationInfo, layerDefinition } = description
  // Names in quotation marks may contain other separators.
  const separator = columnDelimiter || separatorOf(text.replace(/"[^"]*"/g, ''), separators)
  const [heading = [], ...records] = cellsOf(text, separator)
  const names: string[] = []
  for (const title of heading) names.push(title && freeName(title, (name) => names.includes(name)))
  const columns = names.filter((name) => name)
  const data = records.map(
    (cells): Row => Object.fromEntries(names.map((name, place) => [name, cells[place]])),
  )
  if (!columns.length) throw new ServiceError('The file is empty.')
  const usual = placeColumns(columns)
  const columnFor = (kind: keyof typeof usual) => {
    const given = locationInfo?.[`${kind}FieldName`]
    const found = given ? columns.find((name) => isSame(name, given)) : usual[kind]
    if (found) return found
    const names = columns.slice(0, 10).join(', ')
    throw new ServiceError(
      given
        ? `The file has no column "${given}". Its columns are: ${names}.`
        : `The file has no columns for latitude and longitude. Its columns are: ${names}.`,
    )
  }
  const places = { latitude: columnFor('latitude'), longitude: columnFor('longitude') }
  const given = columns.map((name) => layerDefinition?.fields?.find((field) => isSame(field.name, name)))
  const cells = columns.map((name, index) => ({
    values: data.flatMap((row) => row[name] || []),
    most: mostIn(name, places),
    kind: kindIn(given[index]?.type),
    ...found.get(name),
  }))
  const read = readColumns(cells, separator)
  for (const [index, name] of columns.entries()) {
    const { values } = cells[index]!
    if (values.length) found.set(name, read[index]!)
    // Without a declared type, numbers with a leading zero may be postal codes. Read them as text this time only: the
    // next version of the file may have numbers again.
    if (!given[index]?.type && values.some((cell) => /^0\d+$/.test(cell))) read[index] = texts
  }
  const fields = columns.map((name, index): FieldJSON => {
    const type = `corvaneFieldType${types[read[index]!.kind]}`
    return { alias: name, type, ...given[index], name }
  })
  const valueIn = (row: Row, index: number) => {
    const cell = row[columns[index]!]
    const value = read[index]!.read(cell)
    if (read[index]!.kind === 'date' && value) return readMoment(String(value))
    // A column that was detected as numbers may contain text in a later version of the file: keep it.
    return value ?? ((!given[index]?.type && cell) || null)
  }
  const key = freeName('OBJECTID', (name) => columns.some((column) => isSame(column, name)))
  const features = data.map((row, index) => {
    const attributes: Attributes = { [key]: index + 1 }
    for (const [index, name] of columns.entries()) attributes[name] = valueIn(row, index)
    const place = placeIn(row, places)
    return { attributes, geometry: place && { ...place, spatialReference } }
  })
  if (data.length && !features.some(({ geometry }) => geometry))
    throw new ServiceError(
      `The columns "${places.latitude}" and "${places.longitude}" don’t contain coordinates in degrees.`,
    )
  const geometryType = 'corvaneGeometryPoint' as const
  return {
    layerDefinition: {
      ...layerDefinition,
      type: 'Feature Layer',
      geometryType,
      spatialReference,
      objectIdField: key,
      fields: [{ name: key, alias: key, type: 'corvaneFieldTypeOID' }, ...fields],
      extent: extentOf(features.flatMap(({ geometry }) => geometry ?? [])),
    },
    featureSet: { geometryType, spatialReference, features },
  }
}

const spatialReference = { wkid: 4326 }

function kindIn(type?: string | null): Kind | undefined {
  if (!type) return
  const kind = kindOf(type)
  return kind === 'number' || kind === 'date' ? kind : 'text'
}

/** The rows that aren't empty. */
function cellsOf(text: string, separator: string): string[][] {
  try {
    const rows = readRows(text, separator, true).map((row) => row.map((cell) => cell.trim()))
    const isCut =
      rows.length > 0 &&
      rows.at(-1)!.length < rows[0]!.length &&
      !text.slice(text.trimEnd().length).includes('\n')
    if (!isCut) return rows.filter((row) => row.some((cell) => cell))
  } catch (error) {
    if (!(error instanceof OpenQuote)) throw error
  }
  throw new ServiceError(unreadable)
}

function isSame(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase()
}

function freeName(name: string, isTaken: (name: string) => boolean): string {
  let free = name
  for (let count = 1; isTaken(free); count++) free = `${name}_${count}`
  return free
}

function extentOf(places: { x: number; y: number }[]) {
  if (!places.length) return null
  const box = { xmin: 180, ymin: 90, xmax: -180, ymax: -90, spatialReference }
  for (const { x, y } of places) {
    box.xmin = Math.min(box.xmin, x)
    box.ymin = Math.min(box.ymin, y)
    box.xmax = Math.max(box.xmax, x)
    box.ymax = Math.max(box.ymax, y)
  }
  return box
}
