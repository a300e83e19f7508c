import InteriorPointArea from 'jsts/org/locationtech/jts/algorithm/InteriorPointArea.js'
import Coordinate from 'jsts/org/locationtech/jts/geom/Coordinate.js'
import GeometryFactory from 'jsts/org/locationtech/jts/geom/GeometryFactory.js'
import Polygonizer from 'jsts/org/locationtech/jts/operation/polygonize/Polygonizer.js'
import UnaryUnionOp from 'jsts/org/locationtech/jts/operation/union/UnaryUnionOp.js'
import IsValidOp from 'jsts/org/locationtech/jts/operation/valid/IsValidOp.js'
import groupRings from 'rules/shapes/groupRings'
import type SpatialReference from '../../SpatialReference'
import type Extent from '../Extent'
import type Geometry from '../Geometry'
import type { Position } from '../Geometry'
import Multipoint from '../Multipoint'
import Point from '../Point'
import Polygon from '../Polygon'
import Polyline from '../Polyline'
import { signedArea, windingNumber } from '../rings'

/** A geometry in the format of the planar geometry library. */
export interface Shape {
  isEmpty(): boolean
  getDimension(): number
  getNumGeometries(): number
  getGeometryN(index: number): Shape
  getCoordinates(): { x: number; y: number }[]
  getArea(): number
  getLength(): number
  getFactory(): unknown
}

interface PolygonShape extends Shape {
  getExteriorRing(): Shape
  getNumInteriorRing(): number
  getInteriorRingN(index: number): Shape
}

export const factory = new GeometryFactory()

export function toShape(geometry: Geometry): Shape {
  if (geometry instanceof Point)
    return Number.isFinite(geometry.x)
      ? factory.createPoint(new Coordinate(geometry.x, geometry.y))
      : factory.createPoint()
  if (geometry instanceof Multipoint)
    return factory.createMultiPointFromCoords(coordinatesOf(geometry.points))
  if (geometry instanceof Polyline) return toLines(geometry.paths)
  const { rings } = geometry instanceof Polygon ? geometry : Polygon.fromExtent(geometry as Extent)
  return toArea(rings)
}

export function toLines(paths: Position[][]): Shape {
  const lines = paths
    .map(coordinatesOf)
    .filter((path) => path.length > 1)
    .map((path) => factory.createLineString(path))
  return lines.length === 1 ? lines[0] : factory.createMultiLineString(lines)
}

/**
 * Converts lines that will be buffered. The library leaves a hole around small closed lines, so these are split in two.
 */
export function toOpenLines(paths: Position[][]): Shape {
  return toLines(
    paths.flatMap((path) => {
      const half = path.length >> 1
      return half > 1 && path === closeRing(path) ? [path.slice(0, half + 1), path.slice(half)] : [path]
    }),
  )
}

/** Creates a valid area from rings in any order and direction, even if they cross. */
export function toArea(rings: Position[][]): Shape {
  const groups = groupRings(rings.map(closeRing).filter((ring) => ring.length > 3))
  const polygons = groups.map(([outer, ...holes]) =>
    factory.createPolygon(
      factory.createLinearRing(coordinatesOf(outer!)),
      holes.map((hole) => factory.createLinearRing(coordinatesOf(hole))),
    ),
  )
  const shape: Shape = polygons.length === 1 ? polygons[0] : factory.createMultiPolygon(polygons)
  return IsValidOp.isValid(shape) ? shape : repair(groups)
}

/** Everything that is inside more outlines than holes. */
function repair(polygons: Position[][][]): Shape {
  const isFilled = (point: [number, number]) =>
    polygons
      .flatMap((rings) => rings.map((ring, index) => (windingNumber(point, ring) ? (index ? -1 : 1) : 0)))
      .reduce<number>((sum, count) => sum + count, 0) > 0
  const noded = UnaryUnionOp.union(toLines(polygons.flat()))
  const polygonizer = new Polygonizer()
  polygonizer.add(noded)
  const faces: Shape[] = polygonizer
    .getPolygons()
    .toArray()
    .filter((face: Shape) => isFilled(getInteriorPoint(face)))
  return faces.length ? UnaryUnionOp.union(factory.createMultiPolygon(faces)) : factory.createPolygon()
}

/** A point inside an area, away from its edges. */
export function getInteriorPoint(shape: Shape): [number, number] {
  const { x, y } = InteriorPointArea.getInteriorPoint(shape)
  return [x, y]
}

/** The parts with this dimension: 0 for points, 1 for lines, 2 for areas. Null if there are none. */
export function fromShape(
  shape: Shape,
  dimension: number,
  spatialReference: SpatialReference,
): Geometry | null {
  const parts = partsOf(shape).filter((part) => !part.isEmpty() && part.getDimension() === dimension)
  if (!parts.length) return null
  if (dimension === 0) {
    const points = parts.map((part) => positionsOf(part)[0]!)
    return points.length === 1
      ? new Point(points[0]!, spatialReference)
      : new Multipoint({ points }).setSpatialReference(spatialReference)
  }
  if (dimension === 1)
    return new Polyline({ paths: parts.map(positionsOf) }).setSpatialReference(spatialReference)
  return new Polygon({ rings: parts.flatMap((part) => ringsOf(part as PolygonShape)) }).setSpatialReference(
    spatialReference,
  )
}

/** The outline clockwise, holes the other way. */
function ringsOf(polygon: PolygonShape): Position[][] {
  const holes = Array.from({ length: polygon.getNumInteriorRing() }, (_, index) =>
    orientRing(positionsOf(polygon.getInteriorRingN(index)), false),
  )
  return [orientRing(positionsOf(polygon.getExteriorRing()), true), ...holes]
}

export function orientRing(ring: Position[], isClockwise: boolean): Position[] {
  return signedArea(ring) < 0 === isClockwise ? ring : ring.toReversed()
}

function partsOf(shape: Shape): Shape[] {
  const count = shape.getNumGeometries()
  if (count === 1 && shape.getGeometryN(0) === shape) return [shape]
  return Array.from({ length: count }, (_, index) => shape.getGeometryN(index)).flatMap(partsOf)
}

export function positionsOf(shape: Shape): Position[] {
  return shape.getCoordinates().map(({ x, y }) => [x, y])
}

function coordinatesOf(positions: Position[]): Coordinate[] {
  return positions
    .filter(([x, y]) => Number.isFinite(x) && Number.isFinite(y))
    .map(([x, y]) => new Coordinate(x, y))
}

function closeRing(ring: Position[]): Position[] {
  const [first, last] = [ring[0], ring.at(-1)]
  if (!first || !last || (first[0] === last[0] && first[1] === last[1])) return ring
  return [...ring, first]
}
