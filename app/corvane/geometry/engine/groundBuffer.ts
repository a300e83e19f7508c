import BufferOp from 'jsts/org/locationtech/jts/operation/buffer/BufferOp.js'
import OverlayOp from 'jsts/org/locationtech/jts/operation/overlay/OverlayOp.js'
import type Extent from '../Extent'
import type Geometry from '../Geometry'
import type { Position } from '../Geometry'
import Multipoint from '../Multipoint'
import Point from '../Point'
import Polygon from '../Polygon'
import Polyline from '../Polyline'
import { signedArea } from '../rings'
import { getDestination, getDistanceAndAzimuth, shiftLongitudeNear } from './ellipsoid'
import { overlay, unionShapes } from './overlay'
import { fromShape, type Shape, toArea, toOpenLines } from './shapes'

/** Corners per quarter of a circle. This keeps the error below a thousandth of the distance. */
const quadrantSegments = 24
/** Degrees. Larger geometries are buffered in pieces, because the plane is only accurate near its center. */
const pieceSize = 4
/** Degrees between corners on long sides, which are curved on the ground. */
const maxStep = 0.5

/**
 * The area within a distance on the ground from a geometry in degrees. It is round at every latitude. Longitudes
 * continue beyond 180°, and an area around a pole includes the pole.
 */
export default function groundBuffer(geometry: Geometry, meters: number): Polygon | null {
  if (geometry instanceof Point) return meters > 0 ? createCircle([geometry.x, geometry.y], meters) : null
  if (geometry instanceof Multipoint)
    return merge(geometry.points.map((position) => (meters > 0 ? createCircle(position, meters) : null)))

  const { xmin, xmax, ymin, ymax } = geometry.getExtent() ?? {}
  if (xmin === undefined) return null
  const isSmall = Math.max(xmax! - xmin, ymax! - ymin!) <= pieceSize
  if (geometry instanceof Polyline) {
    if (meters <= 0) return null
    const paths = geometry.paths.map(densifyPath)
    const pieces = isSmall ? [paths] : paths.flatMap(splitPath).map((piece) => [piece])
    return merge(
      pieces.map((piece) =>
        bufferOnPlane(piece, (toPlane) => buffer(toOpenLines(piece.map(toPlane)), meters)),
      ),
    )
  }
  const { rings } = geometry instanceof Polygon ? geometry : Polygon.fromExtent(geometry as Extent)
  if (isSmall) {
    const outlines = rings.map(densifyPath)
    const result = bufferOnPlane(outlines, (toPlane) => buffer(toArea(outlines.map(toPlane)), meters))
    // An area that was drawn with only two corners is as flat as a line.
    return result ?? groundBuffer(new Polyline({ paths: rings }), meters)
  }
  // For a large area, only the outline is buffered, and then added or subtracted.
  const outlineBuffer = groundBuffer(new Polyline({ paths: rings }), Math.abs(meters))
  const area = new Polygon({ rings })
  if (!outlineBuffer) return area
  const [shape, band] = [toArea(rings), toArea(outlineBuffer.rings)]
  const result = meters > 0 ? unionShapes([shape, band]) : overlay(shape, band, OverlayOp.DIFFERENCE)
  return fromShape(result, 2, geometry.spatialReference) as Polygon | null
}

function buffer(shape: Shape, meters: number): Shape {
  return BufferOp.bufferOp(shape, meters, quadrantSegments)
}

function createCircle(center: Position, meters: number): Polygon {
  const count = quadrantSegments * 5
  const ring = Array.from({ length: count }, (_, index) =>
    getDestination(center, (index * 360) / count, meters),
  )
  return new Polygon({ rings: [unwrap([...ring, ring[0]!], center[0]!)] })
}

/** Converts paths to a plane with true distances from its center, and converts the result of `compute` back. */
function bufferOnPlane(
  paths: Position[][],
  compute: (toPlane: (path: Position[]) => Position[]) => Shape,
): Polygon | null {
  const positions = paths.flat()
  const centerAlong = (axis: 0 | 1) => {
    const values = positions.map((position) => position[axis]!)
    return (values.reduce((a, b) => Math.min(a, b)) + values.reduce((a, b) => Math.max(a, b))) / 2
  }
  const center = [centerAlong(0), centerAlong(1)]
  const projectToPlane = (position: Position): Position => {
    const { meters, azimuth } = getDistanceAndAzimuth(center, position)
    const angle = (azimuth * Math.PI) / 180
    return [meters * Math.sin(angle), meters * Math.cos(angle)]
  }
  const fromPlane = ([x, y]: Position): Position =>
    getDestination(center, (Math.atan2(x!, y!) * 180) / Math.PI, Math.hypot(x!, y!))
  const result = fromShape(
    compute((path) => path.map(projectToPlane)),
    2,
    new Polygon().spatialReference,
  ) as Polygon | null
  return result && new Polygon({ rings: result.rings.map((ring) => unwrap(ring.map(fromPlane), center[0]!)) })
}

function merge(parts: (Polygon | null)[]): Polygon | null {
  const polygons = parts.filter((part) => part !== null)
  if (polygons.length < 2) return polygons[0] ?? null
  const reference = polygons[0]!.spatialReference
  return fromShape(unionShapes(polygons.map(({ rings }) => toArea(rings))), 2, reference) as Polygon | null
}

/** Makes longitudes continue without a jump, and extends a ring around a pole to include the pole. */
function unwrap(ring: Position[], longitude: number): Position[] {
  const result = [shiftLongitudeNear(ring[0]!, longitude)]
  for (const position of ring.slice(1)) result.push(shiftLongitudeNear(position, result.at(-1)![0]!))
  const longitudeSpan = result.at(-1)![0]! - result[0]![0]!
  if (Math.abs(longitudeSpan) < 180) return result
  const pole = result[0]![1]! > 0 ? 90 : -90
  const shift = 360 * Math.round((result[0]![0]! + longitudeSpan / 2 - longitude) / 360)
  const shifted = result.map(([x, y]) => [x! - shift, y!])
  const [first, last] = [shifted[0]!, shifted.at(-1)!]
  const closed = [...shifted, [last[0]!, pole], [first[0]!, pole], first]
  return signedArea(closed) < 0 ? closed : closed.toReversed()
}

/** Adds corners to long sides, so that they keep their course. */
function densifyPath(path: Position[]): Position[] {
  return path.flatMap((to, index) => {
    const from = path[index - 1]
    if (!from) return [to]
    const [dx, dy] = [to[0]! - from[0]!, to[1]! - from[1]!]
    const count = Math.max(1, Math.ceil(Math.max(Math.abs(dx), Math.abs(dy)) / maxStep))
    return Array.from({ length: count }, (_, i) => [
      from[0]! + (dx * (i + 1)) / count,
      from[1]! + (dy * (i + 1)) / count,
    ])
  })
}

/** Cuts a path into pieces that are small enough for a plane. Each starts where the last one ended. */
function splitPath(path: Position[]): Position[][] {
  const pieces: Position[][] = []
  let piece: Position[] = []
  for (const position of path) {
    const start = piece[0]
    piece.push(position)
    if (
      start &&
      Math.max(Math.abs(position[0]! - start[0]!), Math.abs(position[1]! - start[1]!)) >= pieceSize / 2
    ) {
      pieces.push(piece)
      piece = [position]
    }
  }
  if (piece.length > 1) pieces.push(piece)
  return pieces
}
