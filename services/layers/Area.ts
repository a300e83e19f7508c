import type Database from '../database/Database'
import { DatabaseError } from '../database/Database'
import { toWebMercator } from '../database/wkb'
import { type GeometryJson, kindOf, toGeoJson } from '../geometry/json'
import { makeValid } from '../geometry/Operation'
import type { Reference } from '../geometry/references'
import ServiceFault from '../ServiceFault'

type Box = Record<'xmin' | 'ymin' | 'xmax' | 'ymax', number>

/** Where to search, in web Mercator as the database reads it. */
export default interface Area {
  shape: string
  /** Metres around it, and a box that holds all of them; `narrow` finds what is there. */
  around?: {
    distance: number
    box: string
    /** Records that meet it, but not the edge of the shape, meet this. */
    inside: string
  }
}

export async function readArea(
  database: Database,
  geometry: GeometryJson,
  reference: Reference,
  distance: number,
): Promise<Area> {
  const given = JSON.stringify(toGeoJson(geometry))
  if ('xmin' in geometry && !distance) {
    if (reference.webMercator) return { shape: boxText(geometry) }
    if (reference.srid === 4326) return { shape: boxText(fromDegrees(geometry)) }
  }
  const kind = kindOf(geometry)
  const polygon = ['corvaneGeometryPolygon', 'corvaneGeometryEnvelope'].includes(kind)
  // The sides of a box bend in another system.
  const source = 'xmin' in geometry ? 'ST_Segmentize(g, greatest(ST_Perimeter(g) / 64, 1e-9))' : 'g'
  const moved = reference.webMercator ? source : `ST_Transform(${source}, 3857)`
  const isLine = kind === 'corvaneGeometryPolyline'
  const inside = isLine ? '(SELECT ST_Collect(ST_StartPoint(geom)) FROM ST_Dump(shape))' : 'NULL::geometry'
  const read = (stored: string, effort: number, condition = 'true') =>
    database.compute<{ shape: string; inside: string | null } & Box>(
      `SELECT ST_AsHEXEWKB(shape) AS shape, ST_AsHEXEWKB(${inside}) AS inside,
      ST_XMin(degrees) AS xmin, ST_YMin(degrees) AS ymin, ST_XMax(degrees) AS xmax, ST_YMax(degrees) AS ymax
    FROM (SELECT ST_SetSRID(ST_GeomFromGeoJSON($1::text), $2::int) AS g) AS given,
      LATERAL (SELECT ${stored} AS shape OFFSET 0) AS stored,
      LATERAL (SELECT ST_Transform(shape, 4326) AS degrees OFFSET 0) AS turned
    WHERE ${condition}`,
      [given, reference.webMercator ? 3857 : reference.srid],
      effort,
    )
  const find = async () => {
    // Most are sound, and that is seen in a moment.
    const [sound] = await read(moved, given.length / 50, polygon ? 'ST_IsValid(shape)' : undefined)
    if (sound) return sound
    // A polygon that crosses itself has no inside to search in.
    const [mended] = await read(`ST_CollectionExtract(${makeValid(moved)}, 3)`, given.length / 3)
    return mended
  }
  const row = await find().catch((error) => {
    if (!(error instanceof DatabaseError)) throw error
    throw new ServiceFault(400, 'This geometry is not supported.', [error.message])
  })
  if (!distance) return { shape: row.shape }
  const box = boxText(fromDegrees(widen(row, distance)))
  return { shape: row.shape, around: { distance, box, inside: row.inside ?? row.shape } }
}

const metresOfDegree = 110_500

function widen({ xmin, ymin, xmax, ymax }: Box, distance: number): Box {
  const north = distance / metresOfDegree
  const furthest = Math.max(Math.abs(ymin), Math.abs(ymax)) + north
  // From the pole all places are near.
  const east = furthest < 89 ? north / Math.cos((furthest * Math.PI) / 180) : 360
  return { xmin: xmin - east, ymin: ymin - north, xmax: xmax + east, ymax: ymax + north }
}

function fromDegrees({ xmin, ymin, xmax, ymax }: Box): Box {
  const [left, bottom] = toWebMercator([xmin, ymin])
  const [right, top] = toWebMercator([xmax, ymax])
  return { xmin: left, ymin: bottom, xmax: right, ymax: top }
}

const half = Math.PI * 6378137

/** A map that shows the date line asks beyond the end of the world: what lies there lies on its other side. */
function boxText({ xmin, ymin, xmax, ymax }: Box): string {
  const all = !(xmax - xmin < 2 * half)
  const shift = all ? 0 : Math.floor((xmin + half) / (2 * half)) * 2 * half
  const [left, right] = all ? [-half, half] : [xmin - shift, xmax - shift]
  const parts =
    right > half
      ? [
          [left, half],
          [-half, right - 2 * half],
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
