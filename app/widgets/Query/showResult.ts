import type Geometry from 'corvane/geometry/Geometry'
import type Multipoint from 'corvane/geometry/Multipoint'
import Point from 'corvane/geometry/Point'
import type Graphic from 'corvane/graphic'
import type CorvaneMap from 'corvane/map'
import goTo from 'corvane/map/goTo'
import { openPopupFor } from 'corvane/map/showFeatures'

/** Zooms to a result, and opens its pop-up unless the user has moved on to something else in the meantime. */
export default async function showResult(
  map: CorvaneMap,
  feature: Graphic,
  isCurrent: () => boolean,
): Promise<void> {
  const { geometry } = feature
  if (!geometry) return
  await moveTo(map, geometry)
  if (isCurrent()) await openPopupFor(map, [feature])
}

async function moveTo(map: CorvaneMap, geometry: Geometry): Promise<void> {
  const point = getSinglePoint(geometry)
  if (!point) await goTo(map, geometry, { expand: 1.4 })
  else if (map.getMaxZoom() < 0) await map.centerAt(point)
  else await map.centerAndZoom(point, Math.max(map.getLevel(), Math.floor((map.getNumLevels() * 2) / 3)))
}

function getSinglePoint(geometry: Geometry): Point | null {
  if (geometry instanceof Point) return geometry
  const { points } = geometry as Multipoint
  return geometry.type === 'multipoint' && points.length === 1 ? (geometry as Multipoint).getPoint(0) : null
}
