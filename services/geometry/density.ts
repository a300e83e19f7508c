import { computeEach, type Operation, readFlag, readGeometries, readNumber, withReference } from './Operation'
import { type Reference, readReference } from './references'
import { lengthUnit } from './units'

/** Leaves out the vertices that a line can do without. */
export const generalize: Operation = async (database, parameters) => {
  const { kind, geometries } = readGeometries(parameters, 'geometries')
  const reference = await readReference(database, parameters.sr)
  const deviation = inPlane(
    readNumber(parameters, 'maxDeviation'),
    lengthUnit(parameters.deviationUnit),
    reference,
  )
  const answer = await computeEach(
    database,
    geometries,
    'ST_SimplifyPreserveTopology(g, $2::float8)',
    [deviation],
    kind,
  )
  return { geometryType: kind, geometries: withReference(answer, reference) }
}

/** Adds vertices, so that no segment is longer than wished. */
export const densify: Operation = async (database, parameters) => {
  const { kind, geometries } = readGeometries(parameters, 'geometries')
  const reference = await readReference(database, parameters.sr)
  const unit = lengthUnit(parameters.lengthUnit)
  const length = readNumber(parameters, 'maxSegmentLength')
  const ground = readFlag(parameters, 'geodesic')
  const answer = ground
    ? await computeEach(
        database,
        geometries,
        `ST_Transform(ST_Segmentize(ST_Transform(ST_SetSRID(g, $3::int), 4326)::geography, $2::float8)::geometry, $3::int)`,
        [length * (unit ?? 1), reference.srid],
        kind,
      )
    : await computeEach(
        database,
        geometries,
        'ST_Segmentize(g, $2::float8)',
        [inPlane(length, unit, reference)],
        kind,
      )
  return { geometryType: kind, geometries: withReference(answer, reference) }
}

function inPlane(length: number, unit: number | undefined, reference: Reference): number {
  return unit ? (length * unit) / (reference.metres || 111_319.49) : length
}
