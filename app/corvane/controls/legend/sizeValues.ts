import numberUtils from '../../numberUtils'
import type Renderer from '../../renderers/Renderer'
import { sizeRangeAt, type VisualVariable } from '../../renderers/visualVariables'

type SizeOf = (value: number) => number

/**
 * The maximum change of a symbol's size due to rounding, in percent of its difference from the previous symbol's size.
 */
const tolerance = 20
const valueCount = 5

/** Round values for a size legend at a scale, the lowest first. */
export function getDataValues(renderer: Renderer, sizeInfo: VisualVariable, scale: number): number[] {
  const range = sizeRangeAt(sizeInfo, scale)
  const { minDataValue, maxDataValue } = sizeInfo
  if (!range || minDataValue == null || maxDataValue == null) return []
  const valueAt = (fraction: number) => minDataValue + fraction * (maxDataValue - minDataValue)
  // Sizes increase linearly with the values, so evenly spaced values have evenly spaced sizes.
  const values = numberUtils.round(
    Array.from({ length: valueCount }, (_, index) => valueAt(index / (valueCount - 1))),
  )
  const sizeOf = (value: number) => renderer.getSize(value, { sizeInfo, scale }) ?? 0
  for (let index = 1; index < valueCount - 1; index++)
    values[index] = roundDataValue(values[index]!, values[index - 1]!, sizeOf)
  return [...new Set(values)]
}

/** The roundest number near a value that doesn't change its symbol's size by more than `tolerance`. */
export function roundDataValue(value: number, previous: number, sizeOf: SizeOf): number {
  const [size, previousSize] = [sizeOf(value), sizeOf(previous)]
  const getSizeChange = (candidate: number) =>
    Math.floor(Math.abs((100 * (sizeOf(candidate) - size)) / (size - previousSize)))
  const { integer, fractional } = numberUtils.getDigits(value)
  const factor = value > 0 && value < 1 ? 10 ** fractional : 1
  const scaledValue = factor > 1 ? Math.round(value * factor) : value
  const digits = factor > 1 ? numberUtils.getDigits(scaledValue).integer : integer
  for (let power = digits - 1; power >= 0; power--) {
    const step = 10 ** power
    const lower = (Math.floor(scaledValue / step) * step) / factor
    const upper = (Math.ceil(scaledValue / step) * step) / factor
    const middle = numberUtils.round([lower, (lower + upper) / 2, upper], { indexes: [1] })[1]!
    const nearest = getSizeChange(upper) < getSizeChange(lower) ? [upper, lower] : [lower, upper]
    const rounded = [...nearest, middle].find((candidate) => getSizeChange(candidate) <= tolerance)
    if (rounded != null) return rounded
  }
  return value
}
