export interface RoundLength {
  /** The length of half the bar, which represents `value`. */
  pixels: number
  value: number
  /** Whether the value is in the short unit, such as feet. */
  isShort: boolean
}

/** The preferred length of half the bar in pixels. */
const preferredLength = 50
const roundNumbers = [1, 1.5, 2, 3, 5, 10]

/**
 * The round length that is closest to 50 pixels, if `distance` spans `width` pixels. A length below 0.1 is converted to
 * the short unit, of which `shortPerLong` make a long one. Null if it is below 0.1 even then.
 */
export default function roundLength(
  distance: number,
  width: number,
  shortPerLong: number,
): RoundLength | null {
  const lengthInLongUnit = (preferredLength * distance) / width
  const isShort = lengthInLongUnit < 0.1
  const length = isShort ? lengthInLongUnit * shortPerLong : lengthInLongUnit
  if (!(length >= 0.1 && length < Number.POSITIVE_INFINITY)) return null
  const power = Math.floor(Math.log10(length))
  const mantissa = length / 10 ** power
  const upperIndex = roundNumbers.findIndex((number) => number >= mantissa)
  const [lower, upper] = [roundNumbers[Math.max(0, upperIndex - 1)]!, roundNumbers.at(upperIndex)!]
  // Use the value that changes the length of the bar less.
  const rounded = upper / mantissa >= mantissa / lower ? lower : upper
  return { pixels: (preferredLength * rounded) / mantissa, value: Number(`${rounded}e${power}`), isShort }
}
