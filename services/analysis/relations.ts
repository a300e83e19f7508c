import ServiceFault from '../ServiceFault'
import { lengthUnits, mayBeNear, readDistances, toGeography, withStraightSides } from './places'

/** The possible relationships between the locations of two records. */
export const relations = [
  'intersects',
  'contains',
  'within',
  'touches',
  'crosses',
  'overlaps',
  'identicalTo',
  'withinDistance',
] as const
export type Relation = (typeof relations)[number]

const functions: Record<Exclude<Relation, 'withinDistance'>, string> = {
  intersects: 'ST_Intersects',
  contains: 'ST_Covers',
  within: 'ST_CoveredBy',
  touches: 'ST_Touches',
  crosses: 'ST_Crosses',
  overlaps: 'ST_Overlaps',
  identicalTo: 'ST_Equals',
}

/** The SQL condition for a relationship between two shapes, with its distance in meters. */
export default function createRelationCondition(
  relation: Relation,
  one: string,
  other: string,
  meters = 0,
): string {
  // Without the cast, the embedded database estimates how many pairs of records match, and fails if the layers are too
  // far apart for any match.
  if (relation !== 'withinDistance') return `${functions[relation]}(${one}::geometry, ${other})`
  const [geography, otherGeography] = [one, other].map((shape) => toGeography(withStraightSides(shape)))
  return `(${mayBeNear(other, one, String(meters))} AND ST_DWithin(${geography}, ${otherGeography}, ${meters}))`
}

/** The distance in meters, for a relationship that needs one. */
export function distanceFor(relation: Relation, distance?: number, unit = 'Meters'): number | undefined {
  if (relation !== 'withinDistance') return
  if (distance === undefined) throw new ServiceFault(400, 'Enter a distance.')
  if (!(lengthUnits as readonly string[]).includes(unit))
    throw new ServiceFault(400, `There is no unit "${unit}".`)
  return readDistances([distance], unit)[0]
}
