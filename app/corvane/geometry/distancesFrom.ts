import type Geometry from './Geometry'
import type { Position } from './Geometry'
import { distance, nearestCoordinate } from './geometryEngine'
import Point from './Point'
import Polygon from './Polygon'
import Polyline from './Polyline'
import { liesWithin } from './rings'
import transform from './transform'
import type { Unit } from './unitCodes'
import { worldWidth } from './worlds'

/**
 * Measures how far many geometries are from one of the same system, whose outline may have thousands of corners: what
 * lies inside needs no measuring, and elsewhere only the sides nearby count.
 */
export default function distancesFrom(place: Geometry, unit: Unit): (other: Geometry) => number {
  const paths = place instanceof Polygon ? place.rings : place instanceof Polyline ? place.paths : null
  if (!paths) return (other) => distance(place, other, unit)
  const width = worldWidth(place.spatialReference)
  const middle = place.getExtent()!.getCenter()
  return (given) => {
    const shift = width ? width * Math.round((middle.x - cornerOf(given)[0]!) / width) : 0
    const other = shift ? transform(given, ([x, y]) => [x + shift, y]) : given
    const corner = cornerOf(other) as [number, number]
    if (place instanceof Polygon && liesWithin(corner, paths)) return 0
    const nearest = nearestCoordinate(place, new Point(corner, place.spatialReference))
    if (other instanceof Point) return distance(nearest.coordinate, other, unit)
    const { xmin, ymin, xmax, ymax } = other.getExtent()!
    const reach = nearest.distance * 1.001
    const isNear = ([ax, ay]: Position, [bx, by]: Position) =>
      Math.max(ax!, bx!) >= xmin - reach &&
      Math.min(ax!, bx!) <= xmax + reach &&
      Math.max(ay!, by!) >= ymin - reach &&
      Math.min(ay!, by!) <= ymax + reach
    const sides = paths.flatMap((path) =>
      path.flatMap((to, index) => (index && isNear(path[index - 1]!, to) ? [[path[index - 1]!, to]] : [])),
    )
    const nearby = new Polyline({ paths: sides }).setSpatialReference(place.spatialReference)
    return distance(sides.length ? nearby : place, other, unit)
  }
}

/** A place on a geometry. */
function cornerOf(geometry: Geometry): Position {
  if (geometry instanceof Polygon) return geometry.rings[0]![0]!
  if (geometry instanceof Polyline) return geometry.paths[0]![0]!
  const { x, y } = geometry instanceof Point ? geometry : geometry.getExtent()!.getCenter()
  return [x, y]
}
