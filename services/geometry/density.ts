import ServiceFault from '../ServiceFault'
import { type Coordinates, type GeometryJson, toGeoJson } from './json'
import { computeEach, type Operation, readFlag, readGeometries, readNumber, withReference } from './Operation'
import { type Reference, readReference } from './references'
import { lengthUnit } from './units'

const metresOfDegree = 111_319.49
const mostVertices = 200_000

/** Removes vertices, but moves no line by more than `maxDeviation`. */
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

/** Adds vertices, so that no segment is longer than `maxSegmentLength`. */
export const densify: Operation = async (database, parameters) => {
  const { kind, geometries } = readGeometries(parameters, 'geometries')
  const reference = await readReference(database, parameters.sr)
  const unit = lengthUnit(parameters.lengthUnit)
  const length = readNumber(parameters, 'maxSegmentLength')
  const ground = readFlag(parameters, 'geodesic')
  const segment = ground
    ? (length * (unit ?? 1)) / (reference.metres || metresOfDegree)
    : inPlane(length, unit, reference)
  if (!(segment > 0))
    throw new ServiceFault(400, 'The parameter "maxSegmentLength" must be a positive number.')
  const added = geometries.reduce((sum, geometry) => sum + lengthOf(geometry), 0) / segment
  if (added > mostVertices) {
    throw new ServiceFault(400, `The result would have more than ${mostVertices} vertices.`)
  }
  const answer = ground
    ? await computeEach(
        database,
        geometries,
        `ST_Transform(ST_Segmentize(ST_Transform(ST_SetSRID(g, $3::int), 4326)::geography, $2::float8)::geometry, $3::int)`,
        [length * (unit ?? 1), reference.srid],
        kind,
        added,
      )
    : await computeEach(database, geometries, 'ST_Segmentize(g, $2::float8)', [segment], kind, added)
  return { geometryType: kind, geometries: withReference(answer, reference) }
}

function lengthOf(geometry: GeometryJson): number {
  const { type, coordinates } = toGeoJson(geometry)
  const lines = (
    type === 'MultiPolygon' ? (coordinates as Coordinates[][][]).flat() : coordinates
  ) as Coordinates[][]
  if (!/Line|Polygon/.test(type)) return 0
  let length = 0
  for (const line of lines) {
    for (let i = 1; i < line.length; i++) {
      length += Math.hypot(line[i][0] - line[i - 1][0], line[i][1] - line[i - 1][1])
    }
  }
  return length
}

function inPlane(length: number, unit: number | undefined, reference: Reference): number {
  return unit ? (length * unit) / (reference.metres || metresOfDegree) : length
}
