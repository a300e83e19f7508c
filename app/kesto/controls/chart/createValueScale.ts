/** The range of a value axis, and the distance between its ticks. */
export interface ValueScale {
  min: number
  max: number
  interval: number
}

/** A scale with round ticks that includes all values, with room for `maxSteps`. Whole numbers have whole ticks. */
export default function createValueScale(
  values: Iterable<number | null>,
  maxSteps: number,
  hasZero = true,
): ValueScale {
  let [low, high, isWhole] = hasZero ? [0, 0, true] : [Infinity, -Infinity, true]
  for (const value of values) {
    if (value === null || !Number.isFinite(value)) continue
    if (value < low) low = value
    if (value > high) high = value
    isWhole &&= Number.isInteger(value)
  }
  if (low > high) return { min: 0, max: 1, interval: 1 }
  // A single value is in the center, unless it is zero.
  if (low === high) [low, high] = low === 0 ? [0, 1] : [low - Math.abs(low) / 2, high + Math.abs(high) / 2]
  const interval = roundStep((high - low) / Math.max(1, maxSteps), isWhole)
  const digits = Math.max(0, -Math.floor(Math.log10(interval)))
  const tick = (count: number) => Number((count * interval).toFixed(Math.min(100, digits)))
  return { min: tick(Math.floor(low / interval)), max: tick(Math.ceil(high / interval)), interval }
}

/** Rounds up to 1, 2, or 5 times a power of ten. */
function roundStep(minStep: number, isWhole: boolean): number {
  const power = 10 ** Math.floor(Math.log10(minStep))
  const step = [1, 2, 5, 10].find((factor) => factor * power >= minStep * (1 - 1e-9))! * power
  return isWhole ? Math.max(1, step) : step
}
