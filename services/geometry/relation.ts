import ServiceFault from '../ServiceFault'
import { asParameter, makeValid, type Operation, readGeometries, rowsOf } from './Operation'
import { readSpatialReference } from './references'

/** The SQL condition for each relation between the geometries a and b. */
const relations: Record<string, string> = {
  Cross: 'ST_Crosses(a.g, b.g)',
  Disjoint: 'ST_Disjoint(a.g, b.g)',
  In: 'ST_CoveredBy(a.g, b.g)',
  InteriorIntersection: "ST_Relate(a.g, b.g, 'T********')",
  Intersection: 'ST_Intersects(a.g, b.g)',
  LineCoincidence:
    'ST_Intersects(a.g, b.g) AND ST_Length(ST_Intersection(ST_Boundary2(a.g), ST_Boundary2(b.g))) > 0',
  LineTouch: 'ST_Touches(a.g, b.g) AND ST_Dimension(ST_Intersection(a.g, b.g)) = 1',
  Overlap: 'ST_Overlaps(a.g, b.g)',
  PointTouch: 'ST_Touches(a.g, b.g) AND ST_Dimension(ST_Intersection(a.g, b.g)) = 0',
  Touch: 'ST_Touches(a.g, b.g)',
  Within: 'ST_Within(a.g, b.g)',
  Relation: 'ST_Relate(a.g, b.g, $3::text)',
}

/** Finds all pairs of geometries from two lists that have the requested relation. */
const relation: Operation = async (database, parameters) => {
  const first = readGeometries(parameters, 'geometries1').geometries
  const second = readGeometries(parameters, 'geometries2').geometries
  await readSpatialReference(database, parameters.sr)
  const name = (parameters.relation ?? '').replace(/^corvaneGeometryRelation/, '')
  const condition = Object.hasOwn(relations, name) && relations[name]
  if (!condition) throw new ServiceFault(400, `There is no relation "${parameters.relation ?? ''}".`)
  const pattern = /[012TF*]{9}/i.exec(parameters.relationParam ?? '')?.[0]
  if (name === 'Relation' && !pattern) {
    throw new ServiceFault(
      400,
      'The parameter "relationParam" must contain nine of the characters 0, 1, 2, T, F and *.',
    )
  }
  const boundaryOf = (side: string) =>
    `CASE WHEN ST_Dimension(${side}) = 2 THEN ST_Boundary(${side}) ELSE ${side} END`
  const rows = await database.compute(
    `WITH a AS (SELECT index, ${makeValid('g')} AS g FROM ${rowsOf(1)} AS list),
      b AS (SELECT index, ${makeValid('g')} AS g FROM ${rowsOf(2)} AS list)
    SELECT a.index AS "geometry1Index", b.index AS "geometry2Index" FROM a, b
      WHERE ${condition.replace(/ST_Boundary2\(([ab]\.g)\)/g, (_, side) => boundaryOf(side))} ORDER BY 1, 2`,
    [asParameter(first), asParameter(second), ...(name === 'Relation' ? [pattern!.toUpperCase()] : [])],
  )
  return { relations: rows }
}
export default relation
