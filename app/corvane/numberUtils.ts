import { numberFormat } from 'toolkit/formats'

export interface RoundOptions {
  /** The percentage by which the gap to a neighbor may change. */
  tolerance?: number
  /** The indexes to round, in any order. All by default. */
  indexes?: number[]
  /** Rounds the first value up, so that it stays in the range. */
  strictBounds?: boolean
}

export interface FormatOptions {
  places?: number
  /** -1 cuts off extra decimals instead of rounding. */
  round?: number
}

type Neighbor = number | null | undefined

/** Counts the digits before and after the decimal point. */
function getDigits(value: number | string): { integer: number; fractional: number } {
  const match = /^-?(\d+)(?:\.(\d+))?(?:e([+-]?\d+))?$/i.exec(String(value))
  if (!match) return { integer: 0, fractional: 0 }
  const [, integerPart = '', decimalPart = '', exponent = '0'] = match
  const shift = Number(exponent)
  const [integer, fractional] = [integerPart.length + shift, decimalPart.length - shift]
  return { integer: integer < 0 ? 1 : integer, fractional: Math.max(0, fractional) }
}

/** The nearest numbers with this many decimals below and above a value. The upper one can be the value itself. */
function getFixedNumbers(value: number, places: number): [lower: number, upper: number] {
  const fix = (number: number) => Number(number.toFixed(places))
  const [rounded, step] = [fix(value), 10 ** -places]
  return rounded < value ? [rounded, fix(rounded + step)] : [fix(rounded - step), rounded]
}

/** By how many percent the gaps to the neighbors of a value change. */
function getPctChange(value: number, newValue: number, previous?: Neighbor, next?: Neighbor) {
  const getChange = (neighbor: Neighbor) =>
    neighbor == null ? null : Math.floor(Math.abs((100 * (newValue - value)) / (value - neighbor)))
  return { prev: getChange(previous), next: getChange(next) }
}

/** Checks each gap on its own, or both together. */
function hasMinimalChange(
  value: number,
  newValue: number,
  previous: Neighbor,
  next: Neighbor,
  tolerance: number,
): boolean {
  const changes = Object.values(getPctChange(value, newValue, previous, next)).map((change) => change ?? 0)
  return changes.every((change) => change <= tolerance) || changes[0]! + changes[1]! <= 2 * tolerance
}

/** Rounds the values of a sorted list, such as class breaks, to as few decimals as their neighbors allow. */
function round(values: number[], { tolerance = 2, indexes, strictBounds = false }: RoundOptions = {}) {
  const rounded = [...values]
  const sortedIndexes = indexes?.sort((a, b) => a - b) ?? [...values.keys()]
  for (const [position, index] of sortedIndexes.entries()) {
    const value = rounded[index]!
    const side = strictBounds && position === 0 ? 1 : 0
    const { fractional } = getDigits(value)
    for (let decimals = 0; fractional && decimals <= fractional; decimals++) {
      const candidate = getFixedNumbers(value, decimals)[side]
      if (!hasMinimalChange(value, candidate, rounded[index - 1], rounded[index + 1], tolerance)) continue
      rounded[index] = candidate
      break
    }
  }
  return rounded
}

/** Formats a number for the page's language, without trailing zeros. */
function format(value: number, { places = 20, round = 0 }: FormatOptions = { round: -1 }): string {
  const roundingMode = round < 0 ? 'trunc' : 'halfExpand'
  return numberFormat({ maximumFractionDigits: places, roundingMode } as Intl.NumberFormatOptions).format(
    value,
  )
}

const numberUtils = { getDigits, getFixedNumbers, getPctChange, hasMinimalChange, round, format }

export default numberUtils
