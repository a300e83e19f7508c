import ServiceFault from '../ServiceFault'
import { type Coordinates, type GeometryJson, toGeoJson } from './json'
import { computeEach, type Operation, readFlag, readGeometries, readNumber, withReference } from './Operation'
import { readSpatialReference, type SpatialReference } from './references'
import { readMetersPerUnit } from './units'

const metersPerDegree = 111_319.49
const maxVertices = 200_000

/** Removes vertices, but moves no line by more than `maxDeviation`. */
export const generalize: Operation = async (database, parameters) => {
  const { kind, geometries } = readGeometries(parameters, 'geometries')
  const reference = await readSpatialReference(database, parameters.sr)
  const deviation = toMapUnits(
    readNumber(parameters, 'maxDeviation'),
    readMetersPerUnit(parameters.deviationUnit),
    reference,
  )
  const result = await computeEach(
    database,
    geometries,
    'ST_SimplifyPreserveTopology(g, $2::float8)',
    [deviation],
    kind,
  )
  return { geometryType: kind, geometries: withReference(result, reference) }
}

/** Adds vertices, so that no segment is longer than `maxSegmentLength`. */
export const densify: Operation = async (database, parameters) => {
  const { kind, geometries } = readGeometries(parameters, 'geometries')
  const reference = await readSpatialReference(database, parameters.sr)
  const unitInMeters = readMetersPerUnit(parameters.lengthUnit)
  const length = readNumber(parameters, 'maxSegmentLength')
  const geodesic = readFlag(parameters, 'geodesic')
  const segmentLength = geodesic
    ? (length * (unitInMeters ?? 1)) / (reference.metersPerUnit || metersPerDegree)
    : toMapUnits(length, unitInMeters, reference)
  if (!(segmentLength > 0))
    throw new ServiceFault(400, 'The parameter "maxSegmentLength" must be a positive number.')
  const addedVertexCount = geometries.reduce((sum, geometry) => sum + lengthOf(geometry), 0) / segmentLength
  if (addedVertexCount > maxVertices) {
    throw new ServiceFault(400, `The result would have more than ${maxVertices} vertices.`)
  }
  const result = geodesic
    ? await computeEach(
        database,
        geometries,
        `ST_Transform(ST_Segmentize(ST_Transform(ST_SetSRID(g, $3::int), 4326)::geography, $2::float8)::geometry, $3::int)`,
        [length * (unitInMeters ?? 1), reference.srid],
        kind,
        addedVertexCount,
      )
    : await computeEach(
        database,
        geometries,
        'ST_Segmentize(g, $2::float8)',
        [segmentLength],
        kind,
        addedVertexCount,
      )
  return { geometryType: kind, geometries: withReference(result, reference) }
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

function toMapUnits(length: number, unitInMeters: number | undefined, reference: SpatialReference): number {
  return unitInMeters ? (length * unitInMeters) / (reference.metersPerUnit || metersPerDegree) : length
}
