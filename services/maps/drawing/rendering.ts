import { numberOf } from '../../../rules/drawing/attributes'
import { byValue, getClassKey, measure, rangeOf, rangesIn } from '../../../rules/drawing/classes'
import { withVisuals } from '../../../rules/drawing/symbols'
import {
  type ColorMath,
  readVariable,
  sizeRangeAt,
  type Variable,
  variablesIn,
  visualsOf,
} from '../../../rules/drawing/variables'
import type { Attributes, Color, MapSymbol, Renderer } from './types'

export { attributeOf } from '../../../rules/drawing/attributes'

type FindSymbol = (attributes: Attributes) => MapSymbol | null | undefined

/** Returns a function that finds a feature's symbol at a scale. Features that the renderer leaves out have none. */
export default function createSymbolFinder(renderer: Renderer, scale: number): FindSymbol {
  const findClassSymbol = createClassFinder(renderer)
  const view = viewAt(scale)
  const variables = variablesOf(renderer).map((variable) => ({ ...variable, ...sizeRangeAt(variable, view) }))
  if (!variables.length) return findClassSymbol
  return (attributes) => {
    const symbol = findClassSymbol(attributes)
    const visuals = visualsOf(variables, { attributes }, view, colors)
    return symbol && withVisuals(symbol, visuals, colors)
  }
}

/** Sizes are in points. */
const viewAt = (scale: number) => ({ scale, unitsPerInch: 72 })

function variablesOf(renderer: Renderer): Variable<Color>[] {
  return variablesIn(renderer).map((variable) => readVariable(variable, (color) => color))
}

export const colors: ColorMath<Color> = {
  interpolate: (from, to, fraction) =>
    [0, 1, 2, 3].map((channel) => {
      const [a, b] = [from[channel] ?? 255, to[channel] ?? 255]
      return Math.round(a + (b - a) * fraction)
    }),
  withOpacity: (color, opacity) => [...color.slice(0, 3), Math.round(opacity * 255)],
}

function createClassFinder(renderer: Renderer): FindSymbol {
  const { type, fieldDelimiter, defaultSymbol } = renderer
  if (type === 'uniqueValue') {
    const classes = byValue(renderer.uniqueValueInfos ?? [])
    const fields = [renderer.field1 ?? renderer.field, renderer.field2, renderer.field3]
    return (attributes) =>
      classes.get(getClassKey(fields, { attributes }, fieldDelimiter))?.symbol ?? defaultSymbol
  }
  if (type === 'classBreaks') {
    const ranges = rangesIn(renderer)
    return (attributes) => rangeOf(ranges, measure(renderer, { attributes }))?.symbol ?? defaultSymbol
  }
  // An invisible symbol, which only positions the feature's label. The heat map is painted separately.
  if (type === 'heatmap') return () => ({ type: 'corvaneSMS', size: 0, color: null })
  if (type === 'dotDensity')
    return () => ({ type: 'corvaneSFS', color: renderer.backgroundColor, outline: renderer.outline })
  return () => renderer.symbol
}

/** All symbols that a renderer can use. */
export function symbolsOf(renderer: Renderer): (MapSymbol | null | undefined)[] {
  return [
    renderer.symbol,
    renderer.defaultSymbol,
    ...(renderer.uniqueValueInfos ?? []).map(({ symbol }) => symbol),
    ...(renderer.classBreakInfos ?? []).map(({ symbol }) => symbol),
  ]
}

/** The limits of all sizes that a renderer can give to symbols. */
export function sizesOf(renderer: Renderer, scale: number): number[] {
  return variablesOf(renderer).flatMap((variable) => {
    const { minSize = 0, maxSize = 0 } = sizeRangeAt(variable, viewAt(scale)) ?? {}
    return [minSize, maxSize, ...(variable.stops ?? []).map(({ size }) => size ?? 0)]
  })
}

/** The fields that a renderer reads. */
export function fieldsOf(renderer: Renderer): string[] {
  const fields = [
    renderer.field,
    renderer.field1,
    renderer.field2,
    renderer.field3,
    renderer.normalizationField,
    ...variablesOf(renderer).flatMap(({ field, normalizationField }) => [field, normalizationField]),
    ...(renderer.fields ?? []).map(({ name }) => name),
  ]
  return [...new Set(fields.filter((field) => typeof field === 'string' && !!field))] as string[]
}

/** The field by which a renderer distinguishes large features from small ones. */
export function weightFieldOf(renderer: Renderer): string | undefined {
  const sizeField = renderer.visualVariables?.find(({ type }) => type === 'sizeInfo')?.field
  return sizeField ?? (renderer.type === 'classBreaks' ? renderer.field : undefined)
}

export function weightOf(renderer: Renderer, attributes: Attributes): number | null {
  return numberOf(weightFieldOf(renderer), { attributes })
}
