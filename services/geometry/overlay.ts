import type { GeometryJson } from './json'
import {
  asParameter,
  computeEach,
  dimensionOf,
  makeValid,
  type Operation,
  parseGeometry,
  readGeometries,
  readGeometry,
  rowsOf,
  withReference,
} from './Operation'
import { readSpatialReference } from './references'
import united, { toleranceOf } from './united'

/** Unites all geometries. */
export const union: Operation = async (database, parameters) => {
  const { kind: inputKind, geometries } = readGeometries(parameters, 'geometries')
  const reference = await readSpatialReference(database, parameters.sr)
  const isArea = dimensionOf(inputKind) === 3
  const [row] = await database.compute<{ geometry: string }>(
    isArea
      ? `WITH ${united(rowsOf(1), toleranceOf(reference))} SELECT ST_AsGeoJSON(shape, 15, 0) AS geometry FROM united`
      : `SELECT ST_AsGeoJSON(ST_Union(g), 15, 0) AS geometry FROM ${rowsOf(1)} AS list`,
    [asParameter(geometries)],
  )
  const kind = isArea
    ? 'corvaneGeometryPolygon'
    : inputKind === 'corvaneGeometryPoint'
      ? 'corvaneGeometryMultipoint'
      : inputKind
  return { geometryType: kind, geometry: withReference([parseGeometry(row.geometry, kind)], reference)[0] }
}

/** The smallest convex shape around all geometries. For one point this is the point, and for two it is a line. */
export const convexHull: Operation = async (database, parameters) => {
  const { geometries } = readGeometries(parameters, 'geometries')
  const reference = await readSpatialReference(database, parameters.sr)
  const [row] = await database.compute<{ geometry: string; dimension: number }>(
    `SELECT ST_AsGeoJSON(hull, 15, 0) AS geometry, ST_Dimension(hull) AS dimension
      FROM (SELECT ST_ConvexHull(ST_Collect(g)) AS hull FROM ${rowsOf(1)} AS list) AS hulls`,
    [asParameter(geometries)],
  )
  const kind = (['corvaneGeometryPoint', 'corvaneGeometryPolyline', 'corvaneGeometryPolygon'] as const)[
    row.dimension
  ]
  return { geometryType: kind, geometry: withReference([parseGeometry(row.geometry, kind)], reference)[0] }
}

/** The part of each geometry that is inside `geometry`. */
export const intersect = createOverlay('ST_Intersection')

/** The part of each geometry that is outside `geometry`. */
export const difference = createOverlay('ST_Difference')

function createOverlay(operation: string): Operation {
  return async (database, parameters) => {
    const { kind, geometries } = readGeometries(parameters, 'geometries')
    const reference = await readSpatialReference(database, parameters.sr)
    const other: GeometryJson = readGeometry(parameters, 'geometry')
    const resultKind = kind === 'corvaneGeometryEnvelope' ? 'corvaneGeometryPolygon' : kind
    const result = await computeEach(
      database,
      geometries,
      `ST_CollectionExtract(${operation}(${makeValid('g')}, (SELECT ${makeValid('other.g')} FROM ${rowsOf(2)} AS other)), $3::int)`,
      [asParameter([other]), dimensionOf(kind)],
      resultKind,
    )
    return { geometryType: resultKind, geometries: withReference(result, reference) }
  }
}
