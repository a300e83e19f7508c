import type Database from '../database/Database'
import { DatabaseError } from '../database/Database'
import { toWebMercator } from '../database/wkb'
import { type GeometryJson, kindOf, toGeoJson } from '../geometry/json'
import { makeValid } from '../geometry/Operation'
import type { SpatialReference } from '../geometry/references'
import ServiceFault from '../ServiceFault'

type Box = Record<'xmin' | 'ymin' | 'xmax' | 'ymax', number>

/** The area to search: a shape in Web Mercator, in a format that the database reads. */
export default interface Area {
  shape: string
  /**
   * For a search around the shape: the distance in meters, and a box with everything in it. `querySelection` finds the
   * records.
   */
  around?: {
    distance: number
    box: string
    /**
     * The search around a shape compares edges. Records that contain the shape, or are inside it, are found because
     * they intersect this geometry.
     */
    inside: string
  }
}

export async function readArea(
  database: Database,
  geometry: GeometryJson,
  reference: SpatialReference,
  distance: number,
): Promise<Area> {
  const geoJson = JSON.stringify(toGeoJson(geometry))
  if ('xmin' in geometry && !distance) {
    if (reference.webMercator) return { shape: boxText(geometry) }
    if (reference.srid === 4326) return { shape: boxText(fromDegrees(geometry)) }
  }
  const kind = kindOf(geometry)
  const isPolygon = ['corvaneGeometryPolygon', 'corvaneGeometryEnvelope'].includes(kind)
  // The sides of a box become curves in another reference system.
  const source = 'xmin' in geometry ? 'ST_Segmentize(g, greatest(ST_Perimeter(g) / 64, 1e-9))' : 'g'
  const projected = reference.webMercator ? source : `ST_Transform(${source}, 3857)`
  const isLine = kind === 'corvaneGeometryPolyline'
  const inside = isLine ? '(SELECT ST_Collect(ST_StartPoint(geom)) FROM ST_Dump(shape))' : 'NULL::geometry'
  const read = (shapeSql: string, effort: number, condition = 'true') =>
    database.compute<{ shape: string; inside: string | null } & Box>(
      `SELECT ST_AsHEXEWKB(shape) AS shape, ST_AsHEXEWKB(${inside}) AS inside,
      ST_XMin(degrees) AS xmin, ST_YMin(degrees) AS ymin, ST_XMax(degrees) AS xmax, ST_YMax(degrees) AS ymax
    FROM (SELECT ST_SetSRID(ST_GeomFromGeoJSON($1::text), $2::int) AS g) AS input,
      LATERAL (SELECT ${shapeSql} AS shape OFFSET 0) AS converted,
      LATERAL (SELECT ST_Transform(shape, 4326) AS degrees OFFSET 0) AS projected
    WHERE ${condition}`,
      [geoJson, reference.webMercator ? 3857 : reference.srid],
      effort,
    )
  const find = async () => {
    // Most geometries are valid, and checking that is fast.
    const [valid] = await read(projected, geoJson.length / 50, isPolygon ? 'ST_IsValid(shape)' : undefined)
    if (valid) return valid
    // A polygon whose outline crosses itself has no inside to search, so it has to be made valid.
    const [repaired] = await read(`ST_CollectionExtract(${makeValid(projected)}, 3)`, geoJson.length / 3)
    return repaired
  }
  const row = await find().catch((error) => {
    if (!(error instanceof DatabaseError)) throw error
    throw new ServiceFault(400, 'This geometry is not supported.', [error.message])
  })
  if (!distance) return { shape: row.shape }
  const box = boxText(fromDegrees(widen(row, distance)))
  return { shape: row.shape, around: { distance, box, inside: row.inside ?? row.shape } }
}

const metersPerDegree = 110_500

function widen({ xmin, ymin, xmax, ymax }: Box, distance: number): Box {
  const north = distance / metersPerDegree
  const furthest = Math.max(Math.abs(ymin), Math.abs(ymax)) + north
  // Near a pole, all longitudes are close to each other.
  const east = furthest < 89 ? north / Math.cos((furthest * Math.PI) / 180) : 360
  return { xmin: xmin - east, ymin: ymin - north, xmax: xmax + east, ymax: ymax + north }
}

function fromDegrees({ xmin, ymin, xmax, ymax }: Box): Box {
  const [left, bottom] = toWebMercator([xmin, ymin])
  const [right, top] = toWebMercator([xmax, ymax])
  return { xmin: left, ymin: bottom, xmax: right, ymax: top }
}

const halfWorld = Math.PI * 6378137

/**
 * The box as text for the database. Maps that show the date line request areas beyond the edge of the world: their
 * contents are on its other side.
 */
function boxText({ xmin, ymin, xmax, ymax }: Box): string {
  const isWholeWorld = !(xmax - xmin < 2 * halfWorld)
  const shift = isWholeWorld ? 0 : Math.floor((xmin + halfWorld) / (2 * halfWorld)) * 2 * halfWorld
  const [left, right] = isWholeWorld ? [-halfWorld, halfWorld] : [xmin - shift, xmax - shift]
  const parts =
    right > halfWorld
      ? [
          [left, halfWorld],
          [-halfWorld, right - 2 * halfWorld],
        ]
      : [[left, right]]
  const polygons = parts.map(([a, b]) => {
    return `((${[
      [a, ymin],
      [a, ymax],
      [b, ymax],
      [b, ymin],
      [a, ymin],
    ]
      .map((point) => point.join(' '))
      .join(',')}))`
  })
  return `SRID=3857;MULTIPOLYGON(${polygons.join(',')})`
}
