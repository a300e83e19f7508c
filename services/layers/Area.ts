import type Database from '../database/Database'
import { DatabaseError } from '../database/Database'
import { toWebMercator } from '../database/wkb'
import { type GeometryJson, kindOf, toGeoJson } from '../geometry/json'
import type { Reference } from '../geometry/references'
import ServiceFault from '../ServiceFault'

type Box = Record<'xmin' | 'ymin' | 'xmax' | 'ymax', number>

/** Where to search, in web Mercator as the database reads it. */
export default interface Area {
  shape: string
  /** Metres around it, and a box that holds all of them. */
  around?: { distance: number; box: string }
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
  const polygon = ['corvaneGeometryPolygon', 'corvaneGeometryEnvelope'].includes(kindOf(geometry))
  // The sides of a box bend in another system.
  const source = 'xmin' in geometry ? 'ST_Segmentize(g, greatest(ST_Perimeter(g) / 64, 1e-9))' : 'g'
  const moved = reference.webMercator ? source : `ST_Transform(${source}, 3857)`
  // A polygon that crosses itself has no inside to search in.
  const valid = polygon ? `ST_CollectionExtract(ST_MakeValid(${moved}), 3)` : moved
  const [row] = await database
    .compute<{ shape: string } & Box>(
      `SELECT ST_AsHEXEWKB(shape) AS shape, ST_XMin(degrees) AS xmin, ST_YMin(degrees) AS ymin,
      ST_XMax(degrees) AS xmax, ST_YMax(degrees) AS ymax
    FROM (SELECT ST_SetSRID(ST_GeomFromGeoJSON($1::text), $2::int) AS g) AS given,
      LATERAL (SELECT ${valid} AS shape) AS stored, LATERAL (SELECT ST_Transform(shape, 4326) AS degrees) AS turned`,
      [given, reference.webMercator ? 3857 : reference.srid],
      // A single shape, to be made sound.
      given.length / 3,
    )
    .catch((error) => {
      if (!(error instanceof DatabaseError)) throw error
      throw new ServiceFault(400, 'The services cannot compute with this geometry.', [error.message])
    })
  if (!distance) return { shape: row.shape }
  return { shape: row.shape, around: { distance, box: boxText(fromDegrees(widen(row, distance))) } }
}

const metresOfDegree = 110_500

function widen({ xmin, ymin, xmax, ymax }: Box, distance: number): Box {
  const north = distance / metresOfDegree
  const furthest = Math.min(89, Math.max(Math.abs(ymin), Math.abs(ymax)) + north)
  const east = Math.min(360, north / Math.cos((furthest * Math.PI) / 180))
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
