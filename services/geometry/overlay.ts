import type { GeometryJson } from './json'
import {
  asParameter,
  computeEach,
  dimensionOf,
  makeValid,
  type Operation,
  read,
  readGeometries,
  readGeometry,
  rowsOf,
  withReference,
} from './Operation'
import { readReference } from './references'
import united, { nearIn } from './united'

/** Unites all geometries. */
export const union: Operation = async (database, parameters) => {
  const { kind: given, geometries } = readGeometries(parameters, 'geometries')
  const reference = await readReference(database, parameters.sr)
  const isArea = dimensionOf(given) === 3
  const [row] = await database.compute<{ geometry: string }>(
    isArea
      ? `WITH ${united(rowsOf(1), nearIn(reference))} SELECT ST_AsGeoJSON(shape, 15, 0) AS geometry FROM united`
      : `SELECT ST_AsGeoJSON(ST_Union(g), 15, 0) AS geometry FROM ${rowsOf(1)} AS list`,
    [asParameter(geometries)],
  )
  const kind = isArea
    ? 'corvaneGeometryPolygon'
    : given === 'corvaneGeometryPoint'
      ? 'corvaneGeometryMultipoint'
      : given
  return { geometryType: kind, geometry: withReference([read(row.geometry, kind)], reference)[0] }
}

/** The smallest convex shape around all geometries. For one point this is the point, and for two it is a line. */
export const convexHull: Operation = async (database, parameters) => {
  const { geometries } = readGeometries(parameters, 'geometries')
  const reference = await readReference(database, parameters.sr)
  const [row] = await database.compute<{ geometry: string; dimension: number }>(
    `SELECT ST_AsGeoJSON(hull, 15, 0) AS geometry, ST_Dimension(hull) AS dimension
      FROM (SELECT ST_ConvexHull(ST_Collect(g)) AS hull FROM ${rowsOf(1)} AS list) AS answer`,
    [asParameter(geometries)],
  )
  const kind = (['corvaneGeometryPoint', 'corvaneGeometryPolyline', 'corvaneGeometryPolygon'] as const)[
    row.dimension
  ]
  return { geometryType: kind, geometry: withReference([read(row.geometry, kind)], reference)[0] }
}

/** The part of each geometry that is inside `geometry`. */
export const intersect = comparing('ST_Intersection')

/** The part of each geometry that is outside `geometry`. */
export const difference = comparing('ST_Difference')

function comparing(operation: string): Operation {
  return async (database, parameters) => {
    const { kind, geometries } = readGeometries(parameters, 'geometries')
    const reference = await readReference(database, parameters.sr)
    const other: GeometryJson = readGeometry(parameters, 'geometry')
    const answerKind = kind === 'corvaneGeometryEnvelope' ? 'corvaneGeometryPolygon' : kind
    const answer = await computeEach(
      database,
      geometries,
      `ST_CollectionExtract(${operation}(${makeValid('g')}, (SELECT ${makeValid('other.g')} FROM ${rowsOf(2)} AS other)), $3::int)`,
      [asParameter([other]), dimensionOf(kind)],
      answerKind,
    )
    return { geometryType: answerKind, geometries: withReference(answer, reference) }
  }
}
