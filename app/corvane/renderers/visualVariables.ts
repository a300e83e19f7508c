import Color from '../Color'
import type { Attributes } from '../graphic'
import { toPixels, toPoints } from '../symbols/units'

export type VariableKind = 'colorInfo' | 'sizeInfo' | 'opacityInfo' | 'rotationInfo'

export interface Stop {
  value: number
  label?: string
  color?: Color
  opacity?: number
  /** Pixels. */
  size?: number
}

/** What a feature's value says of its symbol. Sizes are pixels, opacities run from 0 to 1. */
export interface VisualVariable {
  type: VariableKind
  field?: string | ((graphic: { attributes: Attributes }) => unknown)
  normalizationField?: string
  valueExpression?: string
  /** "outline" for the width of an area's outline. */
  target?: string
  stops?: Stop[]
  minDataValue?: number
  maxDataValue?: number
  colors?: Color[]
  opacityValues?: number[]
  /** A size, or one that changes with the map's scale. */
  minSize?: number | VisualVariable
  maxSize?: number | VisualVariable
  /** Values are lengths in the world, in this unit; "unknown" for all others. */
  valueUnit?: string
  valueRepresentation?: string
  /** "geographic" counts clockwise from north, "arithmetic" the other way from east. */
  rotationType?: string
  legendOptions?: { title?: string; customValues?: number[]; [key: string]: unknown }
  [key: string]: unknown
}

/** What one feature's symbol gets of all variables together; what is absent stays as the symbol has it. */
export interface Visuals {
  color?: Color
  size?: number
  opacity?: number
  rotation?: number
  outlineWidth?: number
}

type JSONVariable = Record<string, unknown>

export function variableFromJson(json: JSONVariable): VisualVariable {
  const { type, transparencyValues, ...rest } = json
  const variable = { ...rest, type: type === 'transparencyInfo' ? 'opacityInfo' : type } as VisualVariable
  if (Array.isArray(json.colors))
    variable.colors = json.colors.map((color: number[]) => Color.fromJson(color))
  if (Array.isArray(transparencyValues))
    variable.opacityValues = transparencyValues.map((value: number) => 1 - value / 100)
  for (const side of ['minSize', 'maxSize'] as const) {
    const size = json[side]
    if (size != null)
      variable[side] =
        typeof size === 'object' ? variableFromJson(size as JSONVariable) : toPixels(Number(size))
  }
  if (Array.isArray(json.stops))
    variable.stops = json.stops.map(({ color, size, transparency, ...stop }) => ({
      ...stop,
      ...(color && { color: Color.fromJson(color) }),
      ...(size != null && { size: toPixels(Number(size)) }),
      ...(transparency != null && { opacity: 1 - transparency / 100 }),
    }))
  return variable
}

export function variableToJson(variable: VisualVariable): JSONVariable {
  const { type, colors, opacityValues, stops, ...rest } = variable
  const json: JSONVariable = { type: type === 'opacityInfo' ? 'transparencyInfo' : type, ...rest }
  if (colors) json.colors = colors.map((color) => color.toJson())
  if (opacityValues) json.transparencyValues = opacityValues.map(transparencyOf)
  for (const side of ['minSize', 'maxSize'] as const) {
    const size = variable[side]
    if (size != null) json[side] = typeof size === 'number' ? toPoints(size) : variableToJson(size)
  }
  if (stops)
    json.stops = stops.map(({ color, size, opacity, ...stop }) => ({
      ...stop,
      ...(color && { color: color.toJson() }),
      ...(size != null && { size: toPoints(size) }),
      ...(opacity != null && { transparency: transparencyOf(opacity) }),
    }))
  return json
}

function transparencyOf(opacity: number): number {
  return Math.round((1 - opacity) * 100)
}

/** A feature's value for a variable, none where it has none. */
export function valueFor(variable: VisualVariable, attributes: Attributes): number | null {
  const { field, normalizationField } = variable
  const raw = typeof field === 'function' ? field({ attributes }) : field ? attributes[field] : null
  if (raw == null || raw === '' || !Number.isFinite(Number(raw))) return null
  if (!normalizationField) return Number(raw)
  const whole = Number(attributes[normalizationField])
  return whole ? Number(raw) / whole : null
}

export function colorFor({ stops, colors, ...range }: VisualVariable, value: number): Color | null {
  const list = stops ?? spread(colors, range).map(({ value, item }) => ({ value, color: item }))
  const [low, high, part] = around(list, value)
  if (!low?.color || !high?.color) return null
  const { r, g, b, a } = Color.blendColors(low.color, high.color, part)
  return new Color([Math.round(r), Math.round(g), Math.round(b), a])
}

export function opacityFor({ stops, opacityValues, ...range }: VisualVariable, value: number): number | null {
  const list = stops ?? spread(opacityValues, range).map(({ value, item }) => ({ value, opacity: item }))
  const [low, high, part] = around(list, value)
  if (low?.opacity == null || high?.opacity == null) return null
  return low.opacity + (high.opacity - low.opacity) * part
}

/** The smallest and the largest size at a scale. */
export function sizeRangeAt(
  { minSize, maxSize }: VisualVariable,
  scale: number,
): { minSize: number; maxSize: number } | null {
  const [min, max] = [minSize, maxSize].map((size) =>
    size && typeof size === 'object' ? sizeFor(size, scale, scale) : size,
  )
  return min == null || max == null ? null : { minSize: min, maxSize: max }
}

export function sizeFor(variable: VisualVariable, value: number, scale: number): number | null {
  const { stops, minDataValue, maxDataValue, valueUnit } = variable
  if (valueUnit && valueUnit !== 'unknown') return lengthOnScreen(variable, value, scale)
  if (stops) {
    const [low, high, part] = around(stops, value)
    if (low?.size == null || high?.size == null) return null
    return low.size + (high.size - low.size) * part
  }
  const range = sizeRangeAt(variable, scale)
  if (!range || minDataValue == null || maxDataValue == null) return null
  const part = maxDataValue === minDataValue ? 0 : (value - minDataValue) / (maxDataValue - minDataValue)
  return range.minSize + (range.maxSize - range.minSize) * Math.min(1, Math.max(0, part))
}

/** Degrees clockwise. */
export function rotationFor({ rotationType }: VisualVariable, value: number): number {
  return rotationType === 'arithmetic' ? 90 - value : value
}

export function isByScale({ field, minSize, maxSize, valueUnit, ...rest }: VisualVariable): boolean {
  return (
    typeof minSize === 'object' ||
    typeof maxSize === 'object' ||
    (!!valueUnit && valueUnit !== 'unknown') ||
    /view\.scale/.test(String(rest.expression ?? rest.valueExpression ?? ''))
  )
}

const metres: Record<string, number> = {
  millimeters: 0.001,
  centimeters: 0.01,
  decimeters: 0.1,
  meters: 1,
  kilometers: 1000,
  inches: 0.0254,
  feet: 0.3048,
  yards: 0.9144,
  miles: 1609.344,
  'nautical-miles': 1852,
  'decimal-degrees': 111319.49,
}

function lengthOnScreen(
  { valueUnit, valueRepresentation }: VisualVariable,
  value: number,
  scale: number,
): number {
  const pixels = (value * (metres[valueUnit!] ?? 1)) / ((scale * 0.0254) / 96)
  if (valueRepresentation === 'radius') return 2 * pixels
  return valueRepresentation === 'area' ? 2 * Math.sqrt(pixels / Math.PI) : pixels
}

/** Gives the entries of a list values at equal distances. */
function spread<T>(list: T[] = [], { minDataValue = 0, maxDataValue = 1 }: Partial<VisualVariable>) {
  const step = (maxDataValue - minDataValue) / Math.max(1, list.length - 1)
  return list.map((item, i) => ({ value: minDataValue + i * step, item }))
}

/** The stops on both sides of a value, and where between them it lies. */
function around<T extends { value: number }>(
  stops: T[],
  value: number,
): [T | undefined, T | undefined, number] {
  const next = stops.findIndex((stop) => stop.value >= value)
  if (next === 0) return [stops[0], stops[0], 0]
  if (next < 0) return [stops.at(-1), stops.at(-1), 0]
  const [low, high] = [stops[next - 1]!, stops[next]!]
  return [low, high, (value - low.value) / (high.value - low.value)]
}
