/** An angle in degrees, minutes, and seconds. Only the seconds have decimals. */
export interface Sexagesimal {
  isNegative: boolean
  degrees: number
  minutes: number
  seconds: number
}

/** Splits an angle. The seconds are rounded to this many decimals, and are never 60. */
export default function toSexagesimal(angle: number, decimals: number): Sexagesimal {
  // Round only once, in the smallest unit that is shown.
  const partsPerSecond = 10 ** decimals
  const total = Math.round(Math.abs(angle) * 3600 * partsPerSecond)
  const minutes = Math.floor(total / (60 * partsPerSecond))
  return {
    isNegative: total > 0 && angle < 0,
    degrees: Math.floor(minutes / 60),
    minutes: minutes % 60,
    seconds: (total % (60 * partsPerSecond)) / partsPerSecond,
  }
}
