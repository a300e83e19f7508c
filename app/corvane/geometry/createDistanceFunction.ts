import IndexedFacetDistance from 'jsts/org/locationtech/jts/operation/distance/IndexedFacetDistance.js'
import { isGeoreferenced, metersBetween, toLonLat } from './engine/ellipsoid'
import { toLines, toShape } from './engine/shapes'
import type Geometry from './Geometry'
import type { Position } from './Geometry'
import { distance } from './geometryEngine'
import { latitudeOf, longitudeOf } from './mercator'
import Polygon from './Polygon'
import Polyline from './Polyline'
import { project } from './projection'
import { isInside } from './rings'
import transform from './transform'
import { metersOf, type Unit } from './unitCodes'
import { worldWidth } from './worlds'

/** On this plane, the nearest point is also the nearest one on the ground. */
const mercator = { wkid: 102100 }

/**
 * Measures distances on the ground from one geometry to many others. It is fast even for outlines with many corners.
 */
export default function createDistanceFunction(source: Geometry, unit: Unit): (other: Geometry) => number {
  const hasSegments = source instanceof Polygon || source instanceof Polyline
  if (!hasSegments || !isGeoreferenced(source.spatialReference))
    return (other) => distance(source, other, unit)
  const projectedSource = toMercator(source)
  const segments = new IndexedFacetDistance(toLines(pathsOf(projectedSource)))
  const center = projectedSource.getExtent()!.getCenter()
  const width = worldWidth(projectedSource.spatialReference)
  return (target) => {
    const projectedTarget = toMercator(target)
    const shift = width * Math.round((center.x - projectedTarget.getExtent()!.getCenter().x) / width)
    const shiftedTarget = shift ? transform(projectedTarget, ([x, y]) => [x + shift, y]) : projectedTarget
    if (containsStart(projectedSource, shiftedTarget) || containsStart(shiftedTarget, projectedSource))
      return 0
    const paths = pathsOf(shiftedTarget)
    const nearestPoints: { x: number; y: number }[] = segments.nearestPoints(
      paths.length ? toLines(paths) : toShape(shiftedTarget),
    )
    const [from, to] = nearestPoints.map(({ x, y }) => [longitudeOf(x), latitudeOf(y)])
    return metersBetween(from!, to!) / (metersOf(unit) ?? 1)
  }
}

function toMercator<T extends Geometry>(geometry: T): T {
  return geometry.spatialReference.isWebMercator() ? geometry : project(toLonLat(geometry), mercator)
}

/** Whether a geometry starts inside an area. */
function containsStart(area: Geometry, other: Geometry): boolean {
  if (!(area instanceof Polygon)) return false
  const { x, y } = other.getExtent()!.getCenter()
  const [start = [x, y]] = pathsOf(other).flat(1)
  return isInside(start as [number, number], area.rings)
}

function pathsOf(geometry: Geometry): Position[][] {
  return geometry instanceof Polygon ? geometry.rings : geometry instanceof Polyline ? geometry.paths : []
}
