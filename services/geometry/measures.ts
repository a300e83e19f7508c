import type { GeometryJson } from './json'
import {
  asParameter,
  isGeodesic,
  makeValid,
  type Operation,
  type Parameters,
  readGeometries,
  readGeometry,
  rowsOf,
} from './Operation'
import { readSpatialReference, type SpatialReference } from './references'
import { readMetersPerUnit, readSquareMetersPerUnit } from './units'

export const lengths: Operation = async (database, parameters) => {
  const { geometries } = readGeometries(parameters, 'polylines')
  const reference = await readSpatialReference(database, parameters.sr)
  const unitInMeters = readMetersPerUnit(parameters.lengthUnit)
  const geodesic = isGeodesic(parameters, reference, unitInMeters)
  const rows = await database.compute<{ length: number }>(
    `SELECT ${geodesic ? 'ST_Length(shape::geography)' : 'ST_Length(shape)'} AS length
      FROM (SELECT index, ${shapeToMeasure(parameters, geodesic)} AS shape FROM ${rowsOf(1)} AS list) AS shapes ORDER BY index`,
    queryParameters(geometries, reference, geodesic),
  )
  return { lengths: rows.map(({ length }) => length * unitFactor(reference, geodesic, unitInMeters)) }
}

export const areasAndLengths: Operation = async (database, parameters) => {
  const { geometries } = readGeometries(parameters, 'polygons')
  const reference = await readSpatialReference(database, parameters.sr)
  const linearUnit = readMetersPerUnit(parameters.lengthUnit)
  const arealUnit = readSquareMetersPerUnit(parameters.areaUnit)
  const geodesic = isGeodesic(parameters, reference, linearUnit ?? arealUnit)
  // In degrees, a ring around a pole is only a line there and back, and making it valid would leave nothing.
  const polarIndexes = reference.geographic
    ? geometries.flatMap((geometry, index) => (isAroundPole(geometry) ? [index] : []))
    : []
  const rows = await database.compute<{ area: number; length: number }>(
    `SELECT ${geodesic ? 'ST_Area(shape::geography) AS area, ST_Perimeter(shape::geography)' : 'ST_Area(shape) AS area, ST_Perimeter(shape)'} AS length
      FROM (SELECT index, ${shapeToMeasure(parameters, geodesic, polarIndexes)} AS shape FROM ${rowsOf(1)} AS list) AS shapes ORDER BY index`,
    queryParameters(geometries, reference, geodesic),
  )
  const metersPerUnit = geodesic ? 1 : reference.metersPerUnit || 1
  return {
    areas: rows.map(({ area }) => area * (arealUnit ? metersPerUnit ** 2 / arealUnit : 1)),
    lengths: rows.map(({ length }) => length * unitFactor(reference, geodesic, linearUnit)),
  }
}

export const distance: Operation = async (database, parameters) => {
  const pair = [readGeometry(parameters, 'geometry1'), readGeometry(parameters, 'geometry2')]
  const reference = await readSpatialReference(database, parameters.sr)
  const unitInMeters = readMetersPerUnit(parameters.distanceUnit)
  const geodesic = isGeodesic(parameters, reference, unitInMeters)
  const cast = geodesic ? '::geography' : ''
  const [row] = await database.compute<{ distance: number }>(
    `WITH shapes AS (SELECT index, ${shapeToMeasure(parameters, geodesic)} AS shape FROM ${rowsOf(1)} AS list)
      SELECT ST_Distance(a.shape${cast}, b.shape${cast}) AS distance FROM shapes AS a, shapes AS b
      WHERE a.index = 0 AND b.index = 1`,
    queryParameters(pair, reference, geodesic),
  )
  return { distance: row.distance * unitFactor(reference, geodesic, unitInMeters) }
}

/**
 * SQL for the geometry to measure, in degrees if on the ground. "preserveShape" keeps its sides straight in the plane.
 */
function shapeToMeasure(parameters: Parameters, geodesic: boolean, polarIndexes?: number[]): string {
  const shape = polarIndexes
    ? `CASE WHEN index IN (${[-1, ...polarIndexes]}) THEN g ELSE ${makeValid('g')} END`
    : 'g'
  if (!geodesic) return shape
  const preservesShape = parameters.calculationType === 'preserveShape'
  const densified = preservesShape
    ? `ST_Segmentize(${shape}, greatest(ST_Perimeter(ST_Envelope(g)) / 400, 1e-9))`
    : shape
  return `ST_Transform(ST_SetSRID(${densified}, $2::int), 4326)`
}

/** Whether a ring goes around the earth, if each side takes the short way to the next corner. */
function isAroundPole(geometry: GeometryJson): boolean {
  const rings = 'rings' in geometry ? geometry.rings : []
  return rings.some((ring) => {
    const longitudeChange = ring.reduce((sum, [x], i) => {
      const step = x - ring[(i || ring.length) - 1][0]
      return sum + step - 360 * Math.round(step / 360)
    }, 0)
    return Math.abs(longitudeChange) > 180
  })
}

function queryParameters(
  geometries: GeometryJson[],
  reference: SpatialReference,
  geodesic: boolean,
): unknown[] {
  return geodesic ? [asParameter(geometries), reference.srid] : [asParameter(geometries)]
}

function unitFactor(
  reference: SpatialReference,
  geodesic: boolean,
  unitInMeters: number | undefined,
): number {
  return unitInMeters ? (geodesic ? 1 : reference.metersPerUnit || 1) / unitInMeters : 1
}
