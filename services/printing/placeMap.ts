import type Database from '../database/Database'
import { readSpatialReference, type SpatialReference } from '../geometry/references'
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
  isScaleUniform: boolean
}

interface MapFrame {
  /** The size of the map's frame, in pixels. */
  size: [width: number, height: number]
  dpi: number
  /** Whether the scale is printed. If none was requested, it's then rounded up, which shows a little more. */
  roundsScale: boolean
}

/** Determines what a frame shows: the requested scale around the extent's center, or else the whole extent. */
export default async function placeMap(
  database: Database,
  { extent, spatialReference, scale: requestedScale }: Definition['mapOptions'],
  { size: [width, height], dpi, roundsScale }: MapFrame,
): Promise<PlacedMap> {
  const mapReference = spatialReference ?? extent.spatialReference
  const [extentReference, viewReference] = await Promise.all(
    [extent.spatialReference ?? mapReference, mapReference].map((json) =>
      readSpatialReference(database, JSON.stringify(json ?? { wkid: 102100 }), 'spatialReference'),
    ),
  )
  const sides = [extent.xmin, extent.ymin, extent.xmax, extent.ymax] as const
  const box = await projectBox(database, [...sides], extentReference.srid, viewReference.srid)
  if (!box) throw new ServiceFault(400, 'The map’s extent is outside its spatial reference.')
  const center = [(box[0] + box[2]) / 2, (box[1] + box[3]) / 2] as const
  const { unitsPerMeter, north } = await measureGround(database, viewReference, center)
  const dotSize = 0.0254 / dpi
  const fittingScale =
    (Math.max((box[2] - box[0]) / width, (box[3] - box[1]) / height) || 1e-9) / unitsPerMeter / dotSize
  // Web Mercator, for example, draws Oslo twice as large as the equator.
  const distortion = unitsPerMeter * (viewReference.geographic ? 111_319.490793 : viewReference.metersPerUnit)
  const scale = requestedScale
    ? requestedScale / distortion
    : roundsScale
      ? roundUp(fittingScale)
      : fittingScale
  const pixelSize = scale * dotSize * unitsPerMeter
  const [halfWidth, halfHeight] = [(pixelSize * width) / 2, (pixelSize * height) / 2]
  const view = viewOf(
    [center[0] - halfWidth, center[1] - halfHeight, center[0] + halfWidth, center[1] + halfHeight],
    viewReference,
    width,
    height,
    dpi,
  )
  const edgeGround = await measureGround(database, viewReference, [center[0], center[1] + halfHeight])
  return { view, scale, north, isScaleUniform: Math.abs(edgeGround.unitsPerMeter / unitsPerMeter - 1) < 0.03 }
}

function roundUp(scale: number): number {
  const step = 10 ** Math.floor(Math.log10(scale) - 1) / 2
  return Math.ceil(scale / step - 1e-6) * step
}

/** How many map units are a meter on the ground at a point, and the direction of north there. */
async function measureGround(
  database: Database,
  reference: SpatialReference,
  [x, y]: readonly [number, number],
) {
  const fallback = {
    unitsPerMeter: reference.geographic ? 1 / 111_319.490793 : 1 / reference.metersPerUnit,
    north: 0,
  }
  const step = 0.001
  const [row] = await database
    .query<Record<'mapHeight' | 'mapWidth' | 'groundHeight' | 'groundWidth' | 'dx' | 'dy', number | null>>(
      `WITH center AS (SELECT ST_Transform(ST_SetSRID(ST_MakePoint($1::float8, $2::float8), $3::int), 4326) AS p),
        sides AS (SELECT ST_Translate(p, 0, -${step}) AS s, ST_Translate(p, 0, ${step}) AS n,
          ST_Translate(p, -${step}, 0) AS w, ST_Translate(p, ${step}, 0) AS e FROM center
          WHERE abs(ST_X(p)) < 179.9 AND abs(ST_Y(p)) < 89.9),
        projected AS (SELECT *, ST_Transform(s, $3::int) AS map_s, ST_Transform(n, $3::int) AS map_n,
          ST_Transform(w, $3::int) AS map_w, ST_Transform(e, $3::int) AS map_e FROM sides)
      SELECT ST_Distance(s::geography, n::geography) AS "groundHeight",
        ST_Distance(w::geography, e::geography) AS "groundWidth",
        ST_Distance(map_s, map_n) AS "mapHeight", ST_Distance(map_w, map_e) AS "mapWidth",
        ST_X(map_n) - ST_X(map_s) AS dx, ST_Y(map_n) - ST_Y(map_s) AS dy FROM projected`,
      [x, y, reference.srid],
    )
    .catch(() => [])
  const { mapHeight, mapWidth, groundHeight, groundWidth, dx, dy } = row ?? {}
  if (!(mapHeight && mapWidth && groundHeight && groundWidth && Number.isFinite(mapHeight * mapWidth)))
    return fallback
  // Degrees of latitude are equally long everywhere, but degrees of longitude aren't.
  const unitsPerMeter = reference.geographic
    ? mapHeight / groundHeight
    : Math.sqrt((mapHeight * mapWidth) / (groundHeight * groundWidth))
  return { unitsPerMeter, north: (Math.atan2(dx!, dy!) * 180) / Math.PI }
}
