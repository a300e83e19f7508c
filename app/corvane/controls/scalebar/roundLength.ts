export interface RoundLength {
  /** The length of half the bar, which represents `value`. */
  pixels: number
  value: number
  /** Whether the value is in the short unit, such as feet. */
  isShort: boolean
}

/** The preferred length of half the bar in pixels. */
const wished = 50
const steps = [1, 1.5, 2, 3, 5, 10]

/**
 * The round length that is closest to 50 pixels, if `distance` spans `width` pixels. A length below 0.1 is converted to
 * the short unit, of which `shortPerLong` make a long one. Null if it is below 0.1 even then.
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
  // Use the value that changes the length of the bar less.
  const chosen = upper / digits >= digits / lower ? lower : upper
  return { pixels: (wished * chosen) / digits, value: Number(`${chosen}e${power}`), isShort }
}
