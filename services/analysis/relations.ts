import ServiceFault from '../ServiceFault'
import { lengthUnits, mayBeNear, readDistances } from './places'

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

/**
 * The SQL condition for a relationship between the records `part` and `other`, with its distance in meters. With a
 * distance, both tables need the column that `addGroundShapes` adds.
 */
export default function createRelationCondition(relation: Relation, meters = 0): string {
  // Without the cast, the embedded database estimates how many pairs of records match, and fails if the layers are too
  // far apart for any match.
  if (relation !== 'withinDistance') return `${functions[relation]}(part.shape::geometry, other.shape)`
  // ST_DWithin stops as soon as two places are near enough, but for detailed shapes, it takes many times as long.
  const areNear = `CASE WHEN pg_column_size(part.ground) + pg_column_size(other.ground) < 600
    THEN ST_DWithin(part.ground, other.ground, ${meters}) ELSE ST_Distance(part.ground, other.ground) <= ${meters} END`
  return `(${mayBeNear('other.shape', 'part.shape', String(meters))} AND ${areNear})`
}

/** The distance in meters, for a relationship that needs one. */
export function distanceFor(relation: Relation, distance?: number, unit = 'Meters'): number | undefined {
  if (relation !== 'withinDistance') return
  if (distance === undefined) throw new ServiceFault(400, 'Enter a distance.')
  if (!(lengthUnits as readonly string[]).includes(unit))
    throw new ServiceFault(400, `There is no unit "${unit}".`)
  return readDistances([distance], unit)[0]
}
