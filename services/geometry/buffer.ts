import ServiceFault from '../ServiceFault'
import bufferOnEllipsoid from './bufferOnEllipsoid'
import {
  asParameter,
  isGeodesic,
  makeValid,
  type Operation,
  parseGeometry,
  readFlag,
  readGeometries,
  rowsOf,
  withReference,
} from './Operation'
import { readSpatialReference } from './references'
import { readMetersPerUnit } from './units'

const maxBuffers = 10_000

/**
 * Creates a buffer for each distance and geometry, or with `unionResults` one for each distance around all geometries.
 */
const buffer: Operation = async (database, parameters) => {
  const { geometries } = readGeometries(parameters, 'geometries')
  const from = await readSpatialReference(database, parameters.inSR ?? parameters.sr, 'inSR')
  const bufferReference = parameters.bufferSR
    ? await readSpatialReference(database, parameters.bufferSR)
    : from
  const to = parameters.outSR ? await readSpatialReference(database, parameters.outSR) : bufferReference
  const unitInMeters = readMetersPerUnit(parameters.unit)
  const distances = (parameters.distances ?? '').split(',').filter(Boolean).map(Number)
  if (!distances.length || !distances.every(Number.isFinite)) {
    throw new ServiceFault(400, 'The parameter "distances" must contain numbers.')
  }
  if (distances.length * geometries.length > maxBuffers) {
    throw new ServiceFault(400, `A request can create up to ${maxBuffers} buffers.`)
  }

  const geodesic = isGeodesic(parameters, bufferReference, unitInMeters)
  const metersPerUnit = bufferReference.geographic ? 1 : bufferReference.metersPerUnit
  const scaled = distances.map(
    (distance) =>
      distance *
      (geodesic ? (unitInMeters ?? (metersPerUnit || 1)) : unitInMeters ? unitInMeters / metersPerUnit : 1),
  )
  const union = readFlag(parameters, 'unionResults')
  const bufferSql = geodesic ? bufferOnEllipsoid() : 'ST_Buffer(around, distance, 32)'
  const workingSrid = geodesic ? 4326 : bufferReference.srid
  // On a grid, the database can also unite outlines that nearly coincide.
  const grid = to.geographic ? 1e-9 : 1e-4
  const json = asParameter(geometries)
  const rows = await database.compute<{ geometry: string }>(
    `WITH input AS MATERIALIZED (SELECT index, ST_Transform(ST_SetSRID(g, $2::int), $3::int) AS around FROM ${rowsOf(1)} AS list),
      buffers AS (
        SELECT distance_index, index, ${makeValid(`ST_Transform(${bufferSql}, $4::int)`)} AS shape
        FROM input, unnest($5::float8[]) WITH ORDINALITY AS distances(distance, distance_index))
    SELECT ST_AsGeoJSON(${union ? `ST_Union(shape, ${grid})` : 'shape'}, 15, 0) AS geometry FROM buffers
    ${union ? 'GROUP BY distance_index ORDER BY distance_index' : 'ORDER BY distance_index, index'}`,
    [json, from.srid, workingSrid, to.srid, scaled],
    json.length * scaled.length,
  )
  const buffers = rows.map(({ geometry }) => parseGeometry(geometry, 'corvaneGeometryPolygon'))
  return { geometryType: 'corvaneGeometryPolygon', geometries: withReference(buffers, to) }
}
export default buffer
