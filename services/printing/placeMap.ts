import type Database from '../database/Database'
import { type Reference, readReference } from '../geometry/references'
import { projectBox, type View, viewOf } from '../maps/readMap'
import ServiceFault from '../ServiceFault'
import type { Definition } from './definition'

export interface PlacedMap {
  /** `view.scale` is the screen's. It determines the visible layers, and is true at the equator in web Mercator. */
  view: View
  /** The true scale at the center of the map, for people to read. */
  scale: number
  /** The direction of north, in degrees clockwise from up. */
  north: number
  /** Whether the scale is true for the whole sheet. On a map of half the world, it's only true at the center. */
  isEven: boolean
}

interface Sheet {
  /** The size of the map's frame, in pixels. */
  size: [width: number, height: number]
  dpi: number
  /** Whether the scale is printed. If none was requested, it's then rounded up, which shows a little more. */
  isRound: boolean
}

/** Determines what a frame shows: the requested scale around the extent's center, or else the whole extent. */
export default async function placeMap(
  database: Database,
  { extent, spatialReference, scale: asked }: Definition['mapOptions'],
  { size: [width, height], dpi, isRound }: Sheet,
): Promise<PlacedMap> {
  const own = spatialReference ?? extent.spatialReference
  const [from, to] = await Promise.all(
    [extent.spatialReference ?? own, own].map((json) =>
      readReference(database, JSON.stringify(json ?? { wkid: 102100 }), 'spatialReference'),
    ),
  )
  const sides = [extent.xmin, extent.ymin, extent.xmax, extent.ymax] as const
  const box = await projectBox(database, [...sides], from.srid, to.srid)
  if (!box) throw new ServiceFault(400, 'The map’s extent is outside its spatial reference.')
  const middle = [(box[0] + box[2]) / 2, (box[1] + box[3]) / 2] as const
  const { units, north } = await groundAt(database, to, middle)
  const dot = 0.0254 / dpi
  const whole = (Math.max((box[2] - box[0]) / width, (box[3] - box[1]) / height) || 1e-9) / units / dot
  // Web Mercator, for example, draws Oslo twice as large as the equator.
  const stretch = units * (to.geographic ? 111_319.490793 : to.metres)
  const scale = asked ? asked / stretch : isRound ? roundedUp(whole) : whole
  const pixel = scale * dot * units
  const [across, down] = [(pixel * width) / 2, (pixel * height) / 2]
  const view = viewOf(
    [middle[0] - across, middle[1] - down, middle[0] + across, middle[1] + down],
    to,
    width,
    height,
    dpi,
  )
  const edge = await groundAt(database, to, [middle[0], middle[1] + down])
  return { view, scale, north, isEven: Math.abs(edge.units / units - 1) < 0.03 }
}

function roundedUp(scale: number): number {
  const step = 10 ** Math.floor(Math.log10(scale) - 1) / 2
  return Math.ceil(scale / step - 1e-6) * step
}

/** How many map units are a meter on the ground at a point, and the direction of north there. */
async function groundAt(database: Database, reference: Reference, [x, y]: readonly [number, number]) {
  const plain = { units: reference.geographic ? 1 / 111_319.490793 : 1 / reference.metres, north: 0 }
  const step = 0.001
  const [row] = await database
    .query<Record<'up' | 'right' | 'tall' | 'wide' | 'dx' | 'dy', number | null>>(
      `WITH middle AS (SELECT ST_Transform(ST_SetSRID(ST_MakePoint($1::float8, $2::float8), $3::int), 4326) AS p),
        sides AS (SELECT ST_Translate(p, 0, -${step}) AS s, ST_Translate(p, 0, ${step}) AS n,
          ST_Translate(p, -${step}, 0) AS w, ST_Translate(p, ${step}, 0) AS e FROM middle
          WHERE abs(ST_X(p)) < 179.9 AND abs(ST_Y(p)) < 89.9),
        drawn AS (SELECT *, ST_Transform(s, $3::int) AS ds, ST_Transform(n, $3::int) AS dn,
          ST_Transform(w, $3::int) AS dw, ST_Transform(e, $3::int) AS de FROM sides)
      SELECT ST_Distance(s::geography, n::geography) AS tall, ST_Distance(w::geography, e::geography) AS wide,
        ST_Distance(ds, dn) AS up, ST_Distance(dw, de) AS "right",
        ST_X(dn) - ST_X(ds) AS dx, ST_Y(dn) - ST_Y(ds) AS dy FROM drawn`,
      [x, y, reference.srid],
    )
    .catch(() => [])
  const { up, right, tall, wide, dx, dy } = row ?? {}
  if (!(up && right && tall && wide && Number.isFinite(up * right))) return plain
  // Only from north to south are degrees equally far apart everywhere.
  const units = reference.geographic ? up / tall : Math.sqrt((up * right) / (tall * wide))
  return { units, north: (Math.atan2(dx!, dy!) * 180) / Math.PI }
}
