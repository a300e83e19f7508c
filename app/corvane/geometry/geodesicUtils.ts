import { findShortestPath, metersBetween, pathMeters, ringSquareMeters, toLonLat } from './engine/ellipsoid'
import type Geometry from './Geometry'
import type Point from './Point'
import Polygon from './Polygon'
import Polyline from './Polyline'
import { metersOf, squareMetersOf, type Unit } from './unitCodes'

/** The length of each line on the ground. */
export function geodesicLengths(lines: Polyline[], unit: Unit): number[] {
  return lines.map((line) => lengthOf(toLonLat(line).paths) / requireUnitSize(metersOf(unit), unit))
}

/** The area of each polygon on the ground. It is negative if the outline is counterclockwise. */
export function geodesicAreas(polygons: Polygon[], unit: Unit): number[] {
  return polygons.map((polygon) => {
    const area = toLonLat(polygon).rings.reduce((sum, ring) => sum - ringSquareMeters(ring), 0)
    return area / requireUnitSize(squareMetersOf(unit), unit)
  })
}

/** The distance between two points in meters. */
export function geodesicDistance(from: Point, to: Point): number {
  const [a, b] = [toLonLat(from), toLonLat(to)]
  return metersBetween([a.x, a.y], [b.x, b.y])
}

/** Makes all sides follow the shortest path on the ground, in steps of at most `maxSegmentLength` meters. */
export function geodesicDensify<T extends Geometry>(geometry: T, maxSegmentLength = 10_000): T {
  const lonLatGeometry = toLonLat(geometry)
  const toGeodesicPath = (path: number[][]) => findShortestPath(path, maxSegmentLength)
  const { spatialReference } = lonLatGeometry
  const result =
    lonLatGeometry instanceof Polyline
      ? new Polyline({ paths: lonLatGeometry.paths.map(toGeodesicPath) })
      : lonLatGeometry instanceof Polygon
        ? new Polygon({ rings: lonLatGeometry.rings.map(toGeodesicPath) })
        : null
  return (result?.setSpatialReference(spatialReference) ?? geometry) as Geometry as T
}

function lengthOf(paths: number[][][]): number {
  return paths.reduce((sum, path) => sum + pathMeters(path), 0)
}

function requireUnitSize(size: number | undefined, unit: Unit): number {
  if (!size) throw new Error(`There is no unit "${unit}" to measure in.`)
  return size
}

const geodesicUtils = { geodesicLengths, geodesicAreas, geodesicDistance, geodesicDensify }

export default geodesicUtils
