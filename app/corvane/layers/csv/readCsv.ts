import readMoment from 'toolkit/readMoment'
import type { Attributes } from '../../graphic'
import { unreadable } from '../../io/answer'
import { ServiceError } from '../../request'
import type { FieldJSON } from '../Field'
import type { FeatureCollectionJSON, LayerDefinitionJSON } from '../features/description'
import { decimalSigns, numberIn } from 'rules/numbers/decimals'
import readRows, { OpenQuote, separatorOf } from './readRows'

/** What a web map says of such a file. */
export interface CsvDescription {
  /** The file's own guess without it. */
  columnDelimiter?: string | null
  /** The columns that tell where a record lies; usual names are found without it. */
  locationInfo?: { latitudeFieldName?: string; longitudeFieldName?: string } | null
  layerDefinition?: LayerDefinitionJSON | null
}

const latitudes = /^(lat|latitude|y|y_?coord(inate)?)$/i
const longitudes = /^(lon|lng|long|longitude|x|x_?coord(inate)?)$/i
const separators = [',', '\t', ';', '|']
const numberTypes = /Type(Double|Single|Integer|SmallInteger|Date)$/

/** The records of a file with comma-separated values as features. */
export default function readCsv(text: string, description: CsvDescription): FeatureCollectionJSON {
  const { columnDelimiter, locationInfo, layerDefinition } = description
  // Names in quotation marks may hold other separators.
  const separator = columnDelimiter || separatorOf(text.replace(/"[^"]*"/g, ''), separators)
  const [heading = [], ...records] = cellsOf(text, separator)
  const names: string[] = []
  for (const title of heading) names.push(title && freeName(title, (name) => names.includes(name)))
  const columns = names.filter((name) => name)
  const data = records.map(
    (cells): Record<string, string | undefined> =>
      Object.fromEntries(names.map((name, place) => [name, cells[place]])),
  )
  if (!columns.length) throw new ServiceError('The file is empty.')
  const columnFor = (given: string | undefined, usual: RegExp) => {
    const found = columns.find((name) => (given ? isSame(name, given) : usual.test(name)))
    if (found) return found
    const names = columns.slice(0, 10).join(', ')
    throw new ServiceError(
      given
        ? `The file has no column "${given}", only: ${names}.`
        : `No column of the file is known to hold latitudes or longitudes: ${names}.`,
    )
  }
  const latitude = columnFor(locationInfo?.latitudeFieldName, latitudes)
  const longitude = columnFor(locationInfo?.longitudeFieldName, longitudes)

  const valuesIn = (name: string) => data.flatMap((row) => row[name] || [])
  const signs = decimalSigns(
    columns.map((name) => ({
      values: valuesIn(name),
      most: name === latitude ? 90 : name === longitude ? 180 : undefined,
    })),
    separator,
  )
  const given = layerDefinition?.fields ?? []
  const fields = columns.map((name, place): FieldJSON => {
    const known = given.find((field) => isSame(field.name, name))
    return { alias: name, type: `corvaneFieldType${signs[place] ? 'Double' : 'String'}`, ...known, name }
  })
  /** Also of a column where some cells are none, or that could be read in two ways. */
  const numberOf = (value: string, name: string) => {
    const sign = signs[columns.indexOf(name)] ?? signs.find((sign) => sign) ?? '.'
    const number = numberIn(value, sign)
    return Number.isNaN(number) ? numberIn(value, sign === '.' ? ',' : '.') : number
  }
  const readValue = (value: string | undefined, name: string, type: string) => {
    if (!value) return null
    if (!numberTypes.test(type)) return value
    const number = numberOf(value, name)
    const read = Number.isNaN(number) ? readMoment(value) : number
    return Number.isNaN(read) ? null : read
  }
  const key = freeName('OBJECTID', (name) => columns.some((column) => isSame(column, name)))
  const features = data.map((row, index) => {
    const attributes: Attributes = { [key]: index + 1 }
    for (const { name, type } of fields) attributes[name] = readValue(row[name], name, type)
    const [x, y] = [longitude, latitude].map((name) => (row[name] ? numberOf(row[name], name) : Number.NaN))
    const isPlace = Math.abs(x!) <= 180 && Math.abs(y!) <= 90
    return { attributes, geometry: isPlace ? { x: x!, y: y!, spatialReference } : null }
  })
  if (data.length && !features.some(({ geometry }) => geometry))
    throw new ServiceError(`The columns "${latitude}" and "${longitude}" hold no degrees.`)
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

/** The rows that hold anything. */
function cellsOf(text: string, separator: string): string[][] {
  try {
    const rows = readRows(text, separator, true).map((row) => row.map((cell) => cell.trim()))
    const isCut = rows.length > 0 && rows.at(-1)!.length < rows[0]!.length && !/\n\s*$/.test(text)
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
