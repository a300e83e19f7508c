import Densifier from 'jsts/org/locationtech/jts/densify/Densifier.js'
import BufferOp from 'jsts/org/locationtech/jts/operation/buffer/BufferOp.js'
import DistanceOp from 'jsts/org/locationtech/jts/operation/distance/DistanceOp.js'
import OverlayOp from 'jsts/org/locationtech/jts/operation/overlay/OverlayOp.js'
import RelateOp from 'jsts/org/locationtech/jts/operation/relate/RelateOp.js'
import groupRings from 'rules/shapes/groupRings'
import SpatialReference from '../SpatialReference'
import type Extent from './Extent'
import { isGeoreferenced, metersBetween, pathMeters, ringSquareMeters, toLonLat } from './engine/ellipsoid'
import groundBuffer from './engine/groundBuffer'
import { overlay, unionShapes } from './engine/overlay'
import { fromShape, type Shape, toOpenLines, toShape } from './engine/shapes'
import type Geometry from './Geometry'
import type { Position } from './Geometry'
import { normalize } from './normalizeUtils'
import Point from './Point'
import Polygon from './Polygon'
import Polyline from './Polyline'
import { metersPerUnit, project } from './projection'
import transform from './transform'
import { metersOf, squareMetersOf, type Unit } from './unitCodes'
import { worldWidth } from './worlds'

const wgs84 = new SpatialReference(4326)

/** The area within a distance on the map's plane, or on the ground for degrees. Negative distances shrink areas. */
export function buffer(geometry: Geometry, distance: number, unit?: Unit): Polygon | null {
  const { spatialReference } = geometry
  if (spatialReference.isGeographic()) return geodesicBuffer(geometry, distance, unit)
  // Unknown unit codes mean meters.
  const factor = unit == null ? 1 : (metersOf(unit) ?? 1) / metersPerUnit(spatialReference)
  const shape = geometry instanceof Polyline ? toOpenLines(geometry.paths) : toShape(geometry)
  return fromShape(BufferOp.bufferOp(shape, distance * factor, 24), 2, spatialReference) as Polygon | null
}

/**
 * The area within a distance on the ground. It is round at every latitude, and in one piece across the date line. In an
 * unknown coordinate system, distances are those on the plane.
 */
export function geodesicBuffer(geometry: Geometry, distance: number, unit: Unit = 9001): Polygon | null {
  const { spatialReference } = geometry
  if (!isGeoreferenced(spatialReference)) return buffer(geometry, distance, unit)
  const result = groundBuffer(toLonLat(geometry), distance * (metersOf(unit) ?? 1))
  if (!result) return null
  result.setSpatialReference(spatialReference.isGeographic() ? spatialReference : wgs84)
  return project(result, spatialReference)
}

/** Merges all geometries into one, which has the highest dimension among them. */
export function union(geometries: Geometry | Geometry[], other?: Geometry): Geometry | null {
  const all = [geometries, other ?? []].flat()
  const first = all[0]
  if (!first) return null
  const shapes = toCommonSystem(all).map(toShape)
  return fromShape(unionShapes(shapes), Math.max(...shapes.map(getDimension)), first.spatialReference)
}

/** The part of `geometry` outside `subtractor`, or null if nothing is left. */
export function difference(geometry: Geometry, subtractor: Geometry): Geometry | null {
  return combine(geometry, subtractor, OverlayOp.DIFFERENCE)
}

/** What both have in common, in the lower dimension of the two. Null if they don't meet, or only touch. */
export function intersect(geometry: Geometry, other: Geometry): Geometry | null {
  return combine(geometry, other, OverlayOp.INTERSECTION)
}

/** The same shape with valid outlines, which don't cross and have the right direction. */
export function simplify<T extends Geometry>(geometry: T): T | null {
  const shape = toShape(geometry)
  const valid = geometry instanceof Polyline ? unionShapes([shape]) : shape
  return fromShape(valid, getDimension(shape), geometry.spatialReference) as Geometry as T | null
}

export function contains(container: Geometry, inside: Geometry): boolean {
  return relate(container, inside, 'contains')
}

export function within(inside: Geometry, container: Geometry): boolean {
  return relate(container, inside, 'contains')
}

export function intersects(first: Geometry, second: Geometry): boolean {
  return relate(first, second, 'intersects')
}

export function touches(first: Geometry, second: Geometry): boolean {
  return relate(first, second, 'touches')
}

export function crosses(first: Geometry, second: Geometry): boolean {
  return relate(first, second, 'crosses')
}

export function overlaps(first: Geometry, second: Geometry): boolean {
  return relate(first, second, 'overlaps')
}

/** Whether both cover the same locations, whatever the order of their corners. */
export function equals(first: Geometry | null, second: Geometry | null): boolean {
  if (!first || !second) return first === second
  return relate(first, second, 'equalsTopo')
}

/**
 * The distance between two geometries on the ground. Without a unit, it is in meters for degrees and web Mercator, and
 * in other systems on the plane, in map units. Unknown coordinate systems are assumed to be in meters.
 */
export function distance(first: Geometry, second: Geometry, unit?: Unit): number {
  const { spatialReference } = first
  const other = toSystem(second, spatialReference)
  if (!isGeoreferenced(spatialReference) || (unit == null && !worldWidth(spatialReference))) {
    const length = DistanceOp.distance(toShape(first), toShape(other))
    return unit == null
      ? length
      : (length * metersPerUnit(spatialReference)) / requireUnitSize(metersOf, unit)
  }
  const [a, b] = findNearestPositions(toLonLat(first), toLonLat(other))
  return metersBetween(a, b) / requireUnitSize(metersOf, unit ?? 9001)
}

export function planarArea(geometry: Polygon | Extent, unit?: Unit): number {
  const area = toShape(geometry).getArea()
  return unit == null
    ? area
    : (area * metersPerUnit(geometry.spatialReference) ** 2) / requireUnitSize(squareMetersOf, unit)
}

export function planarLength(geometry: Geometry, unit?: Unit): number {
  const length = toShape(geometry).getLength()
  return unit == null
    ? length
    : (length * metersPerUnit(geometry.spatialReference)) / requireUnitSize(metersOf, unit)
}

/** The area on the ground, without holes. It is never negative, whatever the direction of the rings. */
export function geodesicArea(geometry: Polygon | Extent, unit: Unit = 109404): number {
  const area = groupRings(toLonLat(asPolygon(geometry)).rings).reduce((sum, [outer, ...holes]) => {
    const [outerArea, ...holeAreas] = [outer!, ...holes].map((ring) => Math.abs(ringSquareMeters(ring)))
    return sum + holeAreas.reduce((remaining, hole) => remaining - hole, outerArea!)
  }, 0)
  return area / requireUnitSize(squareMetersOf, unit)
}

/** The length on the ground. For an area, the length of its outlines. */
export function geodesicLength(geometry: Polyline | Polygon | Extent, unit: Unit = 9001): number {
  const lonLatGeometry = toLonLat(geometry instanceof Polyline ? geometry : asPolygon(geometry))
  const paths = lonLatGeometry instanceof Polyline ? lonLatGeometry.paths : lonLatGeometry.rings
  return paths.reduce((sum, path) => sum + pathMeters(path), 0) / requireUnitSize(metersOf, unit)
}

/** Adds corners, so that no side is longer than `maxSegmentLength`. */
export function densify<T extends Geometry>(geometry: T, maxSegmentLength: number, unit?: Unit): T {
  const length = toMapUnits(maxSegmentLength, unit, geometry.spatialReference)
  if (!(length > 0)) throw new Error('The maximum segment length must be greater than 0.')
  const shape = toShape(geometry)
  if (!getDimension(shape)) return geometry
  const result = Densifier.densify(shape, length)
  return (fromShape(result, getDimension(shape), geometry.spatialReference) ?? geometry) as Geometry as T
}

export interface NearestPoint {
  coordinate: Point
  distance: number
  /** The index of the side's first corner in its path or ring. */
  vertexIndex: number
  isEmpty: boolean
}

/** The point on a geometry's lines or outline that is nearest to another point, and the distance in map units. */
export function nearestCoordinate(geometry: Geometry, point: Point): NearestPoint {
  const { spatialReference } = geometry
  const from = toSystem(point, spatialReference)
  let best: NearestPoint = {
    coordinate: from,
    distance: Number.POSITIVE_INFINITY,
    vertexIndex: -1,
    isEmpty: true,
  }
  for (const path of pathsOf(geometry)) {
    path.forEach((corner, index) => {
      const candidate = nearestOnSegment(corner, path[index + 1] ?? corner, from)
      const length = Math.hypot(candidate[0] - from.x, candidate[1] - from.y)
      if (length < best.distance)
        best = {
          coordinate: new Point(candidate, spatialReference),
          distance: length,
          vertexIndex: index,
          isEmpty: false,
        }
    })
  }
  return best
}

type Predicate = 'contains' | 'intersects' | 'touches' | 'crosses' | 'overlaps' | 'equalsTopo'

function relate(first: Geometry, second: Geometry, predicate: Predicate): boolean {
  const [a, b] = toCommonSystem([first, second]).map(toShape)
  if (a!.isEmpty() || b!.isEmpty()) return predicate === 'equalsTopo' && a!.isEmpty() === b!.isEmpty()
  return RelateOp[predicate](a, b)
}

function combine(first: Geometry, second: Geometry, operation: number): Geometry | null {
  const [a, b] = toCommonSystem([first, second]).map(toShape)
  const resultDimension =
    operation === OverlayOp.INTERSECTION ? Math.min(getDimension(a!), getDimension(b!)) : getDimension(a!)
  return fromShape(overlay(a!, b!, operation), resultDimension, first.spatialReference)
}

/**
 * Converts geometries to the system of the first one. If one crosses the date line, moves all into the normal range.
 */
function toCommonSystem(geometries: Geometry[]): Geometry[] {
  const reference = geometries[0]?.spatialReference
  const converted = geometries.map((geometry) => toSystem(geometry, reference!))
  const normalized = converted.map(normalize)
  return normalized.some((geometry, index) => geometry !== converted[index]) ? normalized : converted
}

function toSystem<T extends Geometry>(geometry: T, reference: SpatialReference): T {
  return geometry.spatialReference.equals(reference) ? geometry : project(geometry, reference)
}

/** The positions where two geometries in degrees are closest to each other, possibly across the date line. */
function findNearestPositions(first: Geometry, second: Geometry): [Position, Position] {
  const centerOf = (geometry: Geometry) => geometry.getExtent()!.getCenter()
  const [a, b] = [centerOf(first), centerOf(second)]
  // Degrees of longitude get shorter toward the poles. Scale the plane for this search accordingly.
  const longitudeScale = Math.max(0.01, Math.cos((((a.y + b.y) / 2) * Math.PI) / 180))
  const shift = 360 * Math.round((a.x - b.x) / 360)
  const [from, to] = [
    shiftAndScale(first, 0, longitudeScale),
    shiftAndScale(second, shift, longitudeScale),
  ].map(toShape)
  const [p, q] = DistanceOp.nearestPoints(from, to) as { x: number; y: number }[]
  return [
    [p!.x / longitudeScale, p!.y],
    [q!.x / longitudeScale - shift, q!.y],
  ]
}

function shiftAndScale(geometry: Geometry, shift: number, factor: number): Geometry {
  return transform(geometry, ([x, y]) => [(x + shift) * factor, y])
}

function nearestOnSegment([ax, ay]: Position, [bx, by]: Position, { x, y }: Point): [number, number] {
  const [dx, dy] = [bx! - ax!, by! - ay!]
  const lengthSquared = dx * dx + dy * dy
  const fraction = lengthSquared
    ? Math.max(0, Math.min(1, ((x - ax!) * dx + (y - ay!) * dy) / lengthSquared))
    : 0
  return [ax! + fraction * dx, ay! + fraction * dy]
}

function pathsOf(geometry: Geometry): Position[][] {
  if (geometry instanceof Point) return [[[geometry.x, geometry.y]]]
  if (geometry instanceof Polyline) return geometry.paths
  if ('points' in geometry) return (geometry.points as Position[]).map((point) => [point])
  return asPolygon(geometry as Polygon | Extent).rings
}

function asPolygon(geometry: Polygon | Extent): Polygon {
  return geometry instanceof Polygon ? geometry : Polygon.fromExtent(geometry)
}

/** Converts a length to map units. For degrees, it is measured along the equator. */
function toMapUnits(length: number, unit: Unit | undefined, reference: SpatialReference): number {
  return unit == null ? length : (length * requireUnitSize(metersOf, unit)) / metersPerUnit(reference)
}

function requireUnitSize(getSize: (unit: Unit) => number | undefined, unit: Unit): number {
  const value = getSize(unit)
  if (!value) throw new Error(`There is no unit "${unit}" to measure in.`)
  return value
}

function getDimension(shape: Shape): number {
  return shape.getDimension()
}

const geometryEngine = {
  buffer,
  geodesicBuffer,
  union,
  difference,
  intersect,
  simplify,
  contains,
  within,
  intersects,
  touches,
  crosses,
  overlaps,
  equals,
  distance,
  planarArea,
  planarLength,
  geodesicArea,
  geodesicLength,
  densify,
  nearestCoordinate,
}

export default geometryEngine
