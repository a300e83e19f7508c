import IndexedFacetDistance from 'jsts/org/locationtech/jts/operation/distance/IndexedFacetDistance.js'
import { hasGround, metresBetween, onGround } from './engine/ellipsoid'
import { toLines, toShape } from './engine/shapes'
import type Geometry from './Geometry'
import type { Position } from './Geometry'
import { distance } from './geometryEngine'
import { latitudeOf, longitudeOf } from './mercator'
import Polygon from './Polygon'
import Polyline from './Polyline'
import { project } from './projection'
import { liesWithin } from './rings'
import transform from './transform'
import { metresOf, type Unit } from './unitCodes'
import { worldWidth } from './worlds'

/** On this plane, the nearest point is also the nearest one on the ground. */
const mercator = { wkid: 102100 }

/**
 * Measures distances on the ground from one geometry to many others. It is fast even for outlines with many corners.
 */
export default function distancesFrom(place: Geometry, unit: Unit): (other: Geometry) => number {
  const hasSides = place instanceof Polygon || place instanceof Polyline
  if (!hasSides || !hasGround(place.spatialReference)) return (other) => distance(place, other, unit)
  const own = onMercator(place)
  const sides = new IndexedFacetDistance(toLines(pathsOf(own)))
  const middle = own.getExtent()!.getCenter()
  const width = worldWidth(own.spatialReference)
  return (given) => {
    const there = onMercator(given)
    const shift = width * Math.round((middle.x - there.getExtent()!.getCenter().x) / width)
    const other = shift ? transform(there, ([x, y]) => [x + shift, y]) : there
    if (holds(own, other) || holds(other, own)) return 0
    const paths = pathsOf(other)
    const ends: { x: number; y: number }[] = sides.nearestPoints(
      paths.length ? toLines(paths) : toShape(other),
    )
    const [from, to] = ends.map(({ x, y }) => [longitudeOf(x), latitudeOf(y)])
    return metresBetween(from!, to!) / (metresOf(unit) ?? 1)
  }
}

function onMercator<T extends Geometry>(geometry: T): T {
  return geometry.spatialReference.isWebMercator() ? geometry : project(onGround(geometry), mercator)
}

/** Whether a geometry starts inside an area. */
function holds(area: Geometry, other: Geometry): boolean {
  if (!(area instanceof Polygon)) return false
  const { x, y } = other.getExtent()!.getCenter()
  const [start = [x, y]] = pathsOf(other).flat(1)
  return liesWithin(start as [number, number], area.rings)
}

function pathsOf(geometry: Geometry): Position[][] {
  return geometry instanceof Polygon ? geometry.rings : geometry instanceof Polyline ? geometry.paths : []
}
