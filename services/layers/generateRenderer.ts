import { breaksOf, labelOf, type Method } from '../../rules/drawing/breaks'
import { type Measure, measure, normalizations } from '../../rules/drawing/classes'
import getCodedValueName from '../../rules/fields/getCodedValueName'
import { type Color, fill, line, marker } from '../catalog/symbols'
import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import type { Field, GeometryTypeName } from '../database/Table'
import { colors } from '../maps/drawing/rendering'
import ServiceFault from '../ServiceFault'
import conditionOf from './conditionOf'
import fieldText, { doubleText } from './fieldText'
import { findField, type Parameters, readJson } from './parameters'
import querySelection from './querySelection'
import Values from './Values'

interface Definition {
  type?: string
  baseSymbol?: { type?: string; [member: string]: unknown }
  colorRamp?: Ramp
  uniqueValueFields?: string[]
  fieldDelimiter?: string
  classificationField?: string
  classificationMethod?: string
  breakCount?: number
  standardDeviationInterval?: number
  normalizationType?: string
  normalizationField?: string
}

interface Ramp {
  type?: string
  fromColor?: number[]
  toColor?: number[]
  colorRamps?: Ramp[]
}

/** Creates a renderer with a symbol for each value, or each range of values, in a layer's records. */
export default async function generateRenderer(
  database: Database,
  layer: LayerEntry,
  parameters: Parameters,
) {
  if (!layer.table) throw new ServiceFault(400, 'A group layer has no records.')
  if (!parameters.classificationDef?.trim()) {
    throw new ServiceFault(400, 'The parameter "classificationDef" is missing.')
  }
  const definition = readJson<Definition>(parameters.classificationDef, 'classificationDef')
  if (definition?.type === 'uniqueValueDef')
    return createUniqueValues(database, layer, definition, parameters.where)
  if (definition?.type === 'classBreaksDef')
    return createClassBreaks(database, layer, definition, parameters.where)
  throw new ServiceFault(400, `There is no classification "${definition?.type}".`)
}

/** The maximum number of symbols. Nobody can use more, and the list has to end somewhere. */
const maxValues = 10_000

async function createUniqueValues(
  database: Database,
  layer: LayerEntry,
  definition: Definition,
  where: string | undefined,
) {
  const names = definition.uniqueValueFields ?? []
  if (!Array.isArray(names) || names.length < 1 || names.length > 3) {
    throw new ServiceFault(400, 'Unique values need one to three "uniqueValueFields".')
  }
  const fields = names.map((name) => findField(layer.fields ?? [], String(name), 'uniqueValueFields'))
  const columns = fields.map((field, index) => `${fieldText(field)} AS c${index}`)
  const columnNumbers = fields.map((_, index) => index + 1).join(', ')
  const notNullCondition = fields.map(({ name }) => `${quote(name)} IS NOT NULL`).join(' AND ')
  const rows = await querySelection(database, layer, { where: [where] }, (selection) => {
    const values = new Values()
    return database.query(
      `SELECT ${columns.join(', ')}, count(*)::int AS count FROM ${quote(layer.table!)}
      WHERE ${conditionOf(layer, selection, values)} AND ${notNullCondition}
      GROUP BY ${columnNumbers} ORDER BY ${columnNumbers} LIMIT ${maxValues}`,
      values.list,
    )
  })
  const delimiter = definition.fieldDelimiter || ', '
  return {
    type: 'uniqueValue',
    field1: fields[0].name,
    field2: fields[1]?.name ?? null,
    field3: fields[2]?.name ?? null,
    fieldDelimiter: delimiter,
    defaultSymbol: null,
    defaultLabel: null,
    uniqueValueInfos: rows.map((row, index) => {
      const parts = fields.map((_, column) => row[`c${column}`])
      const record = Object.fromEntries(fields.map(({ name }, column) => [name, parts[column]]))
      return {
        value: parts.join(delimiter),
        label: fields
          .map(({ name }) => getCodedValueName(record, name, layer) ?? String(record[name]))
          .join(delimiter),
        count: row.count,
        description: '',
        symbol: symbolOf(layer, definition, index, rows.length),
      }
    }),
  }
}

const methods: Record<string, Method> = {
  NaturalBreaks: 'natural-breaks',
  EqualInterval: 'equal-interval',
  Quantile: 'quantile',
  StandardDeviation: 'standard-deviation',
}

async function createClassBreaks(
  database: Database,
  layer: LayerEntry,
  definition: Definition,
  where: string | undefined,
) {
  const name = /(NaturalBreaks|EqualInterval|Quantile|StandardDeviation)$/.exec(
    definition.classificationMethod || 'NaturalBreaks',
  )?.[1]
  if (!name) throw new ServiceFault(400, `There is no method "${definition.classificationMethod}".`)
  const count = Number(definition.breakCount ?? 5)
  if (!Number.isInteger(count) || count < 1 || count > 100) {
    throw new ServiceFault(400, 'The "breakCount" must be a whole number from 1 to 100.')
  }
  const interval = Number(definition.standardDeviationInterval ?? 1)
  if (!(interval >= 0.1)) {
    throw new ServiceFault(400, 'The "standardDeviationInterval" must be a number of 0.1 or more.')
  }
  const field = findNumericField(layer, definition.classificationField, 'classificationField')
  const measureOptions = await measureOf(database, layer, definition, field)
  const divisor = layer.fields!.find(({ name }) => name === measureOptions.normalizationField)
  const columns = [field, divisor ?? field].map(doubleText)
  const rows = await querySelection(database, layer, { where: [where] }, (selection) => {
    const values = new Values()
    return database.query<Record<'numbers' | 'divisors', (number | null)[] | null>>(
      `SELECT array_agg(${columns[0]}) AS numbers, array_agg(${columns[1]}) AS divisors
      FROM ${quote(layer.table!)} WHERE ${conditionOf(layer, selection, values)}`,
      values.list,
    )
  })
  const { numbers, divisors } = rows[0]
  // Compute the values exactly as the page does. Otherwise, the greatest value might be above the last class.
  const rowMeasure = { ...measureOptions, field: 'value', normalizationField: 'divisor' }
  const sorted = (numbers ?? [])
    .map((value, index) => measure(rowMeasure, { attributes: { value, divisor: divisors![index] } }))
    .filter((value) => value !== null)
    .sort((a, b) => a - b)
  const breaks = breaksOf(sorted, methods[name], count, interval)
  const first = sorted[0] ?? 0
  return {
    type: 'classBreaks',
    classificationMethod: `corvaneClassify${name}`,
    ...measureOptions,
    minValue: first,
    classBreakInfos: breaks.map((end, index) => {
      const start = index ? breaks[index - 1] : first
      return {
        classMinValue: start,
        classMaxValue: end,
        label: labelOf(start, end),
        description: '',
        symbol: symbolOf(layer, definition, index, breaks.length),
      }
    }),
  }
}

function findNumericField(layer: LayerEntry, name: string | undefined, parameter: string): Field {
  const field = findField(layer.fields ?? [], String(name ?? ''), parameter)
  if (/String|GlobalID|Date/.test(field.type)) {
    throw new ServiceFault(400, `The field "${field.name}" is not numeric.`)
  }
  return field
}

/** What to classify: the field's own value, or its share of another field or of the total. */
async function measureOf(
  database: Database,
  layer: LayerEntry,
  { normalizationType, normalizationField }: Definition,
  field: Field,
): Promise<Measure> {
  const measureOptions: Measure = { field: field.name, normalizationType }
  if (normalizationType === normalizations.field)
    measureOptions.normalizationField = findNumericField(layer, normalizationField, 'normalizationField').name
  if (normalizationType === normalizations['percent-of-total']) {
    const rows = await database.query<{ total: number | null }>(
      `SELECT sum(${doubleText(field)}) AS total FROM ${quote(layer.table!)}`,
    )
    measureOptions.normalizationTotal = rows[0].total
  }
  return measureOptions
}

const white: Color = [255, 255, 255, 255]
const standardMarker = marker(white, 7, white, 0.5)
const standardSymbols: Record<GeometryTypeName, object> = {
  corvaneGeometryPoint: standardMarker,
  corvaneGeometryMultipoint: standardMarker,
  corvaneGeometryPolyline: line(white, 2),
  corvaneGeometryPolygon: fill(white, white),
}

function symbolOf(layer: LayerEntry, definition: Definition, index: number, count: number): object | null {
  if (!layer.geometryType) return null
  const symbol = definition.baseSymbol ?? standardSymbols[layer.geometryType]
  return { ...symbol, color: colorOf(definition, count > 1 ? index / (count - 1) : 0, index) }
}

/** A color from the ramp. Without a ramp, unique values get very different hues, and ranges go from light to dark. */
function colorOf({ type, colorRamp }: Definition, fraction: number, index: number): number[] {
  if (colorRamp?.type === 'multipart' && colorRamp.colorRamps?.length) {
    const ramps = colorRamp.colorRamps
    const rampIndex = Math.min(ramps.length - 1, Math.floor(fraction * ramps.length))
    return interpolateRamp(ramps[rampIndex] ?? {}, fraction * ramps.length - rampIndex)
  }
  if (colorRamp?.fromColor && colorRamp.toColor) return interpolateRamp(colorRamp, fraction)
  if (type === 'classBreaksDef') {
    return interpolateRamp({ fromColor: [222, 235, 247, 255], toColor: [8, 69, 148, 255] }, fraction)
  }
  return fromHue((index * 137.5) % 360)
}

function interpolateRamp({ fromColor = white, toColor = white }: Ramp, fraction: number): number[] {
  return colors.interpolate(fromColor, toColor, fraction)
}

function fromHue(hue: number): number[] {
  const [saturation, lightness] = [0.55, 0.6]
  const amplitude = saturation * Math.min(lightness, 1 - lightness)
  const channel = (shift: number) => {
    const k = (shift + hue / 30) % 12
    return Math.round(255 * (lightness - amplitude * Math.max(-1, Math.min(k - 3, 9 - k, 1))))
  }
  return [channel(0), channel(8), channel(4), 255]
}
