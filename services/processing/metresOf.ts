import ServiceFault from '../ServiceFault'

const metres: Record<string, number> = {
  corvaneMillimeters: 0.001,
  corvaneCentimeters: 0.01,
  corvaneDecimeters: 0.1,
  corvaneMeters: 1,
  corvaneKilometers: 1000,
  corvaneInches: 0.0254,
  corvaneFeet: 0.3048,
  corvaneYards: 0.9144,
  corvaneMiles: 1609.344,
  corvaneNauticalMiles: 1852,
}

/** Metres of a distance that a task is given, if it's neither too short nor too long for the task. */
export default function metresOf(
  { distance, units }: { distance: number; units: string },
  { least = 0, most }: { least?: number; most: number },
): number {
  const found = distance * (metres[units] ?? Number.NaN)
  if (found >= least && found <= most) return found
  const limits = least ? `from ${least} to ${most}` : `up to ${most}`
  throw new ServiceFault(400, `The distance must be ${limits} metres, in feet, miles or the like.`)
}
