/** The parts of an angle as they are read aloud; only the seconds have decimals. */
export interface Sexagesimal {
  isNegative: boolean
  degrees: number
  minutes: number
  seconds: number
}

/** Splits degrees so that the seconds have so many decimals, and never come out as 60. */
export default function sexagesimal(angle: number, places: number): Sexagesimal {
  // Rounded once, in the smallest part that is shown.
  const parts = 10 ** places
  const total = Math.round(Math.abs(angle) * 3600 * parts)
  const minutes = Math.floor(total / (60 * parts))
  return {
    isNegative: total > 0 && angle < 0,
    degrees: Math.floor(minutes / 60),
    minutes: minutes % 60,
    seconds: (total % (60 * parts)) / parts,
  }
}
