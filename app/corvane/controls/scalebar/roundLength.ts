export interface RoundLength {
  /** Of half the bar, which stands for `value`. */
  pixels: number
  value: number
  /** Whether the value counts in the short unit. */
  isShort: boolean
}

/** Half a bar is about this long. */
const wished = 50
const steps = [1, 1.5, 2, 3, 5, 10]

/**
 * The round length that is nearest to 50 pixels where `distance` fills `width` pixels. What would be less than a
 * tenth counts in a short unit, of which the distance's unit has `shortPerLong`; null where that is next to nothing.
 */
export default function roundLength(
  distance: number,
  width: number,
  shortPerLong: number,
): RoundLength | null {
  const inLong = (wished * distance) / width
  const isShort = inLong < 0.1
  const length = isShort ? inLong * shortPerLong : inLong
  if (!(length >= 0.1 && length < Number.POSITIVE_INFINITY)) return null
  const power = Math.floor(Math.log10(length))
  const digits = length / 10 ** power
  const above = steps.findIndex((step) => step >= digits)
  const [lower, upper] = [steps[Math.max(0, above - 1)]!, steps.at(above)!]
  // The one that stretches the bar least.
  const chosen = upper / digits >= digits / lower ? lower : upper
  return { pixels: (wished * chosen) / digits, value: Number(`${chosen}e${power}`), isShort }
}
