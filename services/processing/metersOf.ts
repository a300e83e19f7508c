import metersOfUnit from '../../rules/units/metersOf'
import ServiceFault from '../ServiceFault'

/** Converts the distance for a task to meters. Throws if it's too short or too long for the task. */
export default function metersOf(
  { distance, units }: { distance: number; units: string },
  { min = 0, max }: { min?: number; max: number },
): number {
  const meters = distance * (metersOfUnit(units) ?? Number.NaN)
  if (meters >= min && meters <= max) return meters
  const limits = min ? `from ${min} to ${max}` : `up to ${max}`
  throw new ServiceFault(400, `The distance must be ${limits} meters, or the equivalent in another unit.`)
}
