import metresOfUnit from '../../rules/units/metresOf'
import ServiceFault from '../ServiceFault'

/** Converts the distance for a task to meters. Throws if it's too short or too long for the task. */
export default function metresOf(
  { distance, units }: { distance: number; units: string },
  { least = 0, most }: { least?: number; most: number },
): number {
  const found = distance * (metresOfUnit(units) ?? Number.NaN)
  if (found >= least && found <= most) return found
  const limits = least ? `from ${least} to ${most}` : `up to ${most}`
  throw new ServiceFault(400, `The distance must be ${limits} meters, or the equivalent in another unit.`)
}
