import type { Feature, Field } from './attributes'
import { measure, normalizations } from './classes'

/** Calculates with colors. The page and the services have different formats, `C`. */
export interface ColorMath<C> {
  interpolate(from: C, to: C, fraction: number): C
  withOpacity(color: C, opacity: number): C
}

interface Stop<C> {
  value: number
  label?: string
  color?: C
  size?: number
  /** From 0 to 1. */
  opacity?: number
}

/** How a value of a feature changes its symbol. Sizes have the same unit as those of symbols. */
export interface Variable<C> {
  type: 'colorInfo' | 'sizeInfo' | 'opacityInfo' | 'rotationInfo'
  field?: Field
  normalizationField?: string
  valueExpression?: string
  /** "outline" if the size is the width of the outline. */
  target?: string
  stops?: Stop<C>[]
  minDataValue?: number
  maxDataValue?: number
  colors?: C[]
  opacityValues?: number[]
  /** A fixed size, or one that changes with the map's scale. */
  minSize?: number | Variable<C>
  maxSize?: number | Variable<C>
  /** The unit of values that are lengths on the ground. For other values, it is "unknown". */
  valueUnit?: string
  valueRepresentation?: string
  /** "geographic" is clockwise from north, and "arithmetic" counterclockwise from east. */
  rotationType?: string
}

/** What all variables together change in a feature's symbol. Whatever is undefined stays as it is in the symbol. */
export interface Visuals<C> {
  color?: C
  size?: number
  opacity?: number
  rotation?: number
  outlineWidth?: number
}

export interface View {
  scale: number
  /** How many units of a symbol's size make an inch. */
  unitsPerInch: number
}

interface StoredRenderer {
  visualVariables?: object[] | null
  rotationExpression?: string
  rotationType?: string
}

/** The variables of a renderer, as they are stored. Some renderers store the rotation separately. */
export function variablesIn({ visualVariables, rotationExpression, rotationType }: StoredRenderer): object[] {
  const variables = visualVariables ?? []
  const field = /\[([^\]]+)\]/.exec(rotationExpression ?? '')?.[1]
  if (!field || variables.some((variable) => 'type' in variable && variable.type === 'rotationInfo'))
    return variables
  return [...variables, { type: 'rotationInfo', field, rotationType: rotationType ?? 'geographic' }]
}

interface SizedRenderer {
  type?: string
  field?: Field
  normalizationField?: string | null
  visualVariables?: readonly object[] | null
}

/**
 * Weighs features by the number that determines the size of their dots. If the lowest number has the largest dot, as
 * with ranks, it weighs the most. Returns nothing if all dots have the same size.
 */
export function createWeightFunction(
  renderer: SizedRenderer,
  classes: readonly { symbol: object | null }[] = [],
): ((feature: Feature) => number) | undefined {
  const variables = (renderer.visualVariables ?? []) as readonly Variable<unknown>[]
  const variable = variables.find(
    ({ type, field, target }) => type === 'sizeInfo' && field && target !== 'outline',
  )
  const sizes = variable
    ? sizesByValue(variable)
    : classes.flatMap(({ symbol }) => {
        const { size, width } = (symbol ?? {}) as { size?: number; width?: number }
        return size ?? width ?? []
      })
  const steps = sizes.slice(1).map((size, index) => Math.sign(size - sizes[index]!))
  const direction = steps.find(Boolean)
  if (!direction || steps.includes(-direction) || !(variable || renderer.type === 'classBreaks')) return
  const { field, normalizationField } = variable ?? renderer
  return (feature) => {
    const value = valueFor(
      { type: 'sizeInfo', field, normalizationField: normalizationField ?? undefined },
      feature,
    )
    return value === null ? Number.MIN_SAFE_INTEGER : direction * value
  }
}

/** The sizes from the lowest value to the highest. */
function sizesByValue<C>(variable: Variable<C>): number[] {
  if (isGroundLength(variable)) return [0, 1]
  if (variable.stops?.length) return variable.stops.map(({ size }) => size ?? 0)
  const { minSize = 0, maxSize = 0 } = sizeRangeAt(variable, { scale: 1, unitsPerInch: 1 }) ?? {}
  return [minSize, maxSize]
}

export interface StoredVariable<C> extends Omit<Variable<C>, 'type' | 'stops'> {
  type: Variable<C>['type'] | 'transparencyInfo'
  /** Percentages: 100 is invisible. */
  transparencyValues?: number[]
  stops?: (Stop<C> & { transparency?: number })[]
}

/** Reads a stored variable, and converts its colors and sizes to the caller's format. */
export function readVariable<C>(
  stored: object,
  convertColor: (color: number[]) => C,
  convertLength = (size: number) => size,
): Variable<C> {
  const { type, transparencyValues, colors, stops, minSize, maxSize, ...rest } = stored as StoredVariable<
    number[]
  >
  const convertSize = (size: number | object) =>
    typeof size === 'object' ? readVariable(size, convertColor, convertLength) : convertLength(Number(size))
  return {
    ...rest,
    type: type === 'transparencyInfo' ? 'opacityInfo' : type,
    ...(transparencyValues && { opacityValues: transparencyValues.map(opacityOf) }),
    ...(minSize != null && { minSize: convertSize(minSize) }),
    ...(maxSize != null && { maxSize: convertSize(maxSize) }),
    ...(colors && { colors: colors.map(convertColor) }),
    ...(stops && {
      stops: stops.map(({ color, size, transparency, ...stop }) => ({
        ...stop,
        ...(color && { color: convertColor(color) }),
        ...(size != null && { size: convertLength(Number(size)) }),
        ...(transparency != null && { opacity: opacityOf(transparency) }),
      })),
    }),
  }
}

function opacityOf(transparency: number): number {
  return 1 - transparency / 100
}

export function visualsOf<C>(
  variables: readonly Variable<C>[],
  feature: Feature,
  view: View,
  colorMath: ColorMath<C>,
): Visuals<C> {
  const visuals: Visuals<C> = {}
  for (const variable of variables) {
    const value = usesScaleAsValue(variable) ? view.scale : valueFor(variable, feature)
    if (value === null) continue
    if (variable.type === 'colorInfo') visuals.color = colorFor(variable, value, colorMath) ?? visuals.color
    else if (variable.type === 'opacityInfo') visuals.opacity = opacityFor(variable, value) ?? undefined
    else if (variable.type === 'rotationInfo') visuals.rotation = rotationFor(variable, value)
    else if (variable.type === 'sizeInfo') {
      const size = sizeFor(variable, value, view) ?? undefined
      if (variable.target === 'outline') visuals.outlineWidth = size
      else visuals.size = size
    }
  }
  return visuals
}

/** A feature's value for a variable, or null if it has none. */
export function valueFor<C>({ field, normalizationField }: Variable<C>, feature: Feature): number | null {
  const normalizationType = normalizationField && normalizations.field
  return measure({ field, normalizationType, normalizationField }, feature)
}

export function colorFor<C>(variable: Variable<C>, value: number, { interpolate }: ColorMath<C>): C | null {
  const [from, to, fraction] = findNeighbors(variable, value, 'color', variable.colors)
  return from == null || to == null ? null : interpolate(from, to, fraction)
}

export function opacityFor<C>(variable: Variable<C>, value: number): number | null {
  return interpolateNumbers(findNeighbors(variable, value, 'opacity', variable.opacityValues))
}

export function sizeFor<C>(variable: Variable<C>, value: number, view: View): number | null {
  if (isGroundLength(variable)) return lengthOnMap(variable, value, view)
  if (variable.stops?.length) return interpolateNumbers(findNeighbors(variable, value, 'size'))
  const range = sizeRangeAt(variable, view)
  const { minDataValue: minValue, maxDataValue: maxValue } = variable
  if (!range || minValue == null || maxValue == null) return null
  const fraction =
    maxValue === minValue ? 0 : Math.min(1, Math.max(0, (value - minValue) / (maxValue - minValue)))
  return range.minSize + (range.maxSize - range.minSize) * fraction
}

/** The smallest and the largest size at a scale. */
export function sizeRangeAt<C>({ minSize, maxSize }: Variable<C>, view: View) {
  const [min, max] = [minSize, maxSize].map((size) =>
    size && typeof size === 'object' ? sizeFor(size, view.scale, view) : size,
  )
  return min == null || max == null ? null : { minSize: min, maxSize: max }
}

/** Degrees clockwise. */
export function rotationFor<C>({ rotationType }: Variable<C>, value: number): number {
  return rotationType === 'arithmetic' ? 90 - value : value
}

export function dependsOnScale<C>(variable: Variable<C>): boolean {
  const hasScaledSize = [variable.minSize, variable.maxSize].some((size) => typeof size === 'object')
  return hasScaledSize || isGroundLength(variable) || usesScaleAsValue(variable)
}

function usesScaleAsValue<C>(variable: Variable<C> & { expression?: unknown }): boolean {
  const { field, expression, valueExpression } = variable
  return !field && /view\.scale/.test(String(expression ?? valueExpression ?? ''))
}

export function isGroundLength<C>({ valueUnit }: Variable<C>): boolean {
  return !!valueUnit && valueUnit !== 'unknown'
}

const metersPerUnit: Record<string, number> = {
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

function lengthOnMap<C>(
  { valueUnit, valueRepresentation }: Variable<C>,
  value: number,
  { scale, unitsPerInch }: View,
): number {
  const diameter =
    { radius: 2 * value, area: 2 * Math.sqrt(value / Math.PI) }[valueRepresentation ?? ''] ?? value
  return (diameter * (metersPerUnit[valueUnit!] ?? 1) * unitsPerInch) / (scale * 0.0254)
}

type Neighbors<T> = [from: T | null | undefined, to: T | null | undefined, fraction: number]

/**
 * The entries before and after a value, and how far it is from one to the other. Entries are either stops, or spaced
 * evenly between the lowest and the highest value.
 */
function findNeighbors<C, K extends 'color' | 'opacity' | 'size'>(
  { stops, minDataValue = 0, maxDataValue = 1 }: Variable<C>,
  value: number,
  name: K,
  evenlySpaced: Stop<C>[K][] = [],
): Neighbors<Stop<C>[K]> {
  const step = (maxDataValue - minDataValue) / Math.max(1, evenlySpaced.length - 1)
  const list: Stop<C>[] = stops?.length
    ? stops
    : evenlySpaced.map((entry, index) => ({ value: minDataValue + index * step, [name]: entry }))
  const nextIndex = list.findIndex((stop) => stop.value >= value)
  if (nextIndex <= 0) return [list.at(nextIndex)?.[name], list.at(nextIndex)?.[name], 0]
  const [from, to] = [list[nextIndex - 1]!, list[nextIndex]!]
  return [from[name], to[name], (value - from.value) / (to.value - from.value)]
}

function interpolateNumbers([from, to, fraction]: Neighbors<number>): number | null {
  return from == null || to == null ? null : from + (to - from) * fraction
}
