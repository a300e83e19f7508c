import type Database from '../database/Database'
import { toWebMercator } from '../database/wkb'
import { toDegrees } from '../geocode/inDegrees'
import type { Coordinates } from '../geometry/json'
import { computeEach } from '../geometry/Operation'
import type { SpatialReference } from '../geometry/references'

/** Projects points to another coordinate system. The common ones don't have to wait for the database. */
export default async function projectPoints(
  database: Database,
  points: Coordinates[],
  from: SpatialReference,
  to: SpatialReference,
): Promise<Coordinates[]> {
  if (!points.length || from.srid === to.srid || (from.webMercator && to.webMercator)) return points
  if (from.srid === 4326 && to.webMercator) return points.map(toWebMercator)
  if (from.webMercator && to.srid === 4326) {
    const boxes = await Promise.all(points.map(([x, y]) => toDegrees(database, from, [x, y, x, y])))
    return boxes.map((box) => box!.slice(0, 2))
  }
  const expression = 'ST_Transform(ST_SetSRID(g, $2::int), $3::int)'
  const srids = [from.srid, to.srid]
  const [multipoint] = await computeEach(
    database,
    [{ points }],
    expression,
    srids,
    'corvaneGeometryMultipoint',
  )
  return (multipoint as { points: Coordinates[] }).points
}
