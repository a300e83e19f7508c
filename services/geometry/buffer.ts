import ServiceFault from '../ServiceFault'
import {
  asParameter,
  isOnGround,
  makeValid,
  type Operation,
  read,
  readFlag,
  readGeometries,
  rowsOf,
  withReference,
} from './Operation'
import onEllipsoid from './onEllipsoid'
import { readReference } from './references'
import { lengthUnit } from './units'

const mostBuffers = 10_000

/**
 * Creates a buffer for each distance and geometry, or with `unionResults` one for each distance around all geometries.
 */
const buffer: Operation = async (database, parameters) => {
  const { geometries } = readGeometries(parameters, 'geometries')
  const from = await readReference(database, parameters.inSR ?? parameters.sr, 'inSR')
  const within = parameters.bufferSR ? await readReference(database, parameters.bufferSR) : from
  const to = parameters.outSR ? await readReference(database, parameters.outSR) : within
  const unit = lengthUnit(parameters.unit)
  const distances = (parameters.distances ?? '').split(',').filter(Boolean).map(Number)
  if (!distances.length || !distances.every(Number.isFinite)) {
    throw new ServiceFault(400, 'The parameter "distances" must contain numbers.')
  }
  if (distances.length * geometries.length > mostBuffers) {
    throw new ServiceFault(400, `A request can create up to ${mostBuffers} buffers.`)
  }

  const onGround = isOnGround(parameters, within, unit)
  const own = within.geographic ? 1 : within.metres
  const scaled = distances.map(
    (distance) => distance * (onGround ? (unit ?? (own || 1)) : unit ? unit / own : 1),
  )
  const union = readFlag(parameters, 'unionResults')
  const around = onGround ? onEllipsoid() : 'ST_Buffer(around, distance, 32)'
  const plane = onGround ? 4326 : within.srid
  // On a grid, the database can also unite outlines that nearly coincide.
  const grid = to.geographic ? 1e-9 : 1e-4
  const given = asParameter(geometries)
  const rows = await database.compute<{ geometry: string }>(
    `WITH input AS MATERIALIZED (SELECT place, ST_Transform(ST_SetSRID(g, $2::int), $3::int) AS around FROM ${rowsOf(1)} AS list),
      buffers AS (
        SELECT turn, place, ${makeValid(`ST_Transform(${around}, $4::int)`)} AS shape
        FROM input, unnest($5::float8[]) WITH ORDINALITY AS wanted(distance, turn))
    SELECT ST_AsGeoJSON(${union ? `ST_Union(shape, ${grid})` : 'shape'}, 15, 0) AS geometry FROM buffers
    ${union ? 'GROUP BY turn ORDER BY turn' : 'ORDER BY turn, place'}`,
    [given, from.srid, plane, to.srid, scaled],
    given.length * scaled.length,
  )
  const answer = rows.map(({ geometry }) => read(geometry, 'corvaneGeometryPolygon'))
  return { geometryType: 'corvaneGeometryPolygon', geometries: withReference(answer, to) }
}
export default buffer
