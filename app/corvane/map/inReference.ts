import Extent from '../geometry/Extent'
import type { PointJSON } from '../geometry/Geometry'
import { latitudeOf, longitudeOf, mercatorX, mercatorY } from '../geometry/mercator'
import Point from '../geometry/Point'
import type SpatialReference from '../SpatialReference'

/** An extent in another coordinate system. */
export function inReference(extent: Extent, reference: SpatialReference): Extent {
  const low = placeOf(new Point(extent.xmin, extent.ymin, extent.spatialReference), reference)
  const high = placeOf(new Point(extent.xmax, extent.ymax, extent.spatialReference), reference)
  return new Extent(low.x, low.y, high.x, high.y, reference)
}

/** Coordinates of a point in another system; a pair is longitude and latitude. */
export function placeOf(
  point: Point | PointJSON | [number, number],
  reference: SpatialReference,
): { x: number; y: number } {
  const { x, y, spatialReference } = point instanceof Point ? point : new Point(point as PointJSON)
  if (spatialReference.equals(reference)) return { x, y }
  if (spatialReference.isGeographic() && reference.isWebMercator())
    return { x: mercatorX(x), y: mercatorY(y) }
  if (spatialReference.isWebMercator() && reference.isGeographic())
    return { x: longitudeOf(x), y: latitudeOf(y) }
  throw new Error(`A place in ${spatialReference.wkid} can't be shown on a map in ${reference.wkid}.`)
}
