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
import { courseTo, near, placeAt } from './ellipsoid'
import { overlay, unionOf } from './overlay'
import { fromShape, type Shape, toArea, toOpenLines } from './shapes'

/** Corners per quarter of a circle. This keeps the error below a thousandth of the distance. */
const quarter = 24
/** Degrees. Larger geometries are buffered in pieces, because the plane is only accurate near its center. */
const pieceSize = 4
/** Degrees between corners on long sides, which are curved on the ground. */
const step = 0.5

/**
 * The area within a distance on the ground from a geometry in degrees. It is round at every latitude. Longitudes
 * continue beyond 180°, and an area around a pole includes the pole.
 */
export default function groundBuffer(geometry: Geometry, metres: number): Polygon | null {
  if (geometry instanceof Point) return metres > 0 ? circle([geometry.x, geometry.y], metres) : null
  if (geometry instanceof Multipoint)
    return merge(geometry.points.map((place) => (metres > 0 ? circle(place, metres) : null)))

  const { xmin, xmax, ymin, ymax } = geometry.getExtent() ?? {}
  if (xmin === undefined) return null
  const isSmall = Math.max(xmax! - xmin, ymax! - ymin!) <= pieceSize
  if (geometry instanceof Polyline) {
    if (metres <= 0) return null
    const paths = geometry.paths.map(stepped)
    const pieces = isSmall ? [paths] : paths.flatMap(cut).map((piece) => [piece])
    return merge(
      pieces.map((piece) => around(piece, (plane) => buffer(toOpenLines(piece.map(plane)), metres))),
    )
  }
  const { rings } = geometry instanceof Polygon ? geometry : Polygon.fromExtent(geometry as Extent)
  if (isSmall) {
    const outlines = rings.map(stepped)
    return around(outlines, (plane) => buffer(toArea(outlines.map(plane)), metres))
  }
  // For a large area, only the outline is buffered, and then added or subtracted.
  const edge = groundBuffer(new Polyline({ paths: rings }), Math.abs(metres))
  const area = new Polygon({ rings })
  if (!edge) return area
  const [shape, band] = [toArea(rings), toArea(edge.rings)]
  const result = metres > 0 ? unionOf([shape, band]) : overlay(shape, band, OverlayOp.DIFFERENCE)
  return fromShape(result, 2, geometry.spatialReference) as Polygon | null
}

function buffer(shape: Shape, metres: number): Shape {
  return BufferOp.bufferOp(shape, metres, quarter)
}

function circle(centre: Position, metres: number): Polygon {
  const count = quarter * 5
  const ring = Array.from({ length: count }, (_, index) => placeAt(centre, (index * 360) / count, metres))
  return new Polygon({ rings: [unwrap([...ring, ring[0]!], centre[0]!)] })
}

/** Converts paths to a plane with true distances from its center, and converts the result of `compute` back. */
function around(
  paths: Position[][],
  compute: (plane: (path: Position[]) => Position[]) => Shape,
): Polygon | null {
  const all = paths.flat()
  const middle = (axis: 0 | 1) => {
    const values = all.map((place) => place[axis]!)
    return (values.reduce((a, b) => Math.min(a, b)) + values.reduce((a, b) => Math.max(a, b))) / 2
  }
  const centre = [middle(0), middle(1)]
  const onPlane = (place: Position): Position => {
    const { metres, azimuth } = courseTo(centre, place)
    const angle = (azimuth * Math.PI) / 180
    return [metres * Math.sin(angle), metres * Math.cos(angle)]
  }
  const back = ([x, y]: Position): Position =>
    placeAt(centre, (Math.atan2(x!, y!) * 180) / Math.PI, Math.hypot(x!, y!))
  const result = fromShape(
    compute((path) => path.map(onPlane)),
    2,
    new Polygon().spatialReference,
  ) as Polygon | null
  return result && new Polygon({ rings: result.rings.map((ring) => unwrap(ring.map(back), centre[0]!)) })
}

function merge(parts: (Polygon | null)[]): Polygon | null {
  const found = parts.filter((part) => part !== null)
  if (found.length < 2) return found[0] ?? null
  const reference = found[0]!.spatialReference
  return fromShape(unionOf(found.map(({ rings }) => toArea(rings))), 2, reference) as Polygon | null
}

/** Makes longitudes continue without a jump, and extends a ring around a pole to include the pole. */
function unwrap(ring: Position[], longitude: number): Position[] {
  const result = [near(ring[0]!, longitude)]
  for (const place of ring.slice(1)) result.push(near(place, result.at(-1)![0]!))
  const turn = result.at(-1)![0]! - result[0]![0]!
  if (Math.abs(turn) < 180) return result
  const pole = result[0]![1]! > 0 ? 90 : -90
  const shift = 360 * Math.round((result[0]![0]! + turn / 2 - longitude) / 360)
  const moved = result.map(([x, y]) => [x! - shift, y!])
  const [first, last] = [moved[0]!, moved.at(-1)!]
  const closed = [...moved, [last[0]!, pole], [first[0]!, pole], first]
  return signedArea(closed) < 0 ? closed : closed.toReversed()
}

/** Adds corners to long sides, so that they keep their course. */
function stepped(path: Position[]): Position[] {
  return path.flatMap((to, index) => {
    const from = path[index - 1]
    if (!from) return [to]
    const [dx, dy] = [to[0]! - from[0]!, to[1]! - from[1]!]
    const count = Math.max(1, Math.ceil(Math.max(Math.abs(dx), Math.abs(dy)) / step))
    return Array.from({ length: count }, (_, part) => [
      from[0]! + (dx * (part + 1)) / count,
      from[1]! + (dy * (part + 1)) / count,
    ])
  })
}

/** Cuts a path into pieces that are small enough for a plane. Each starts where the last one ended. */
function cut(path: Position[]): Position[][] {
  const pieces: Position[][] = []
  let piece: Position[] = []
  for (const place of path) {
    const start = piece[0]
    piece.push(place)
    if (
      start &&
      Math.max(Math.abs(place[0]! - start[0]!), Math.abs(place[1]! - start[1]!)) >= pieceSize / 2
    ) {
      pieces.push(piece)
      piece = [place]
    }
  }
  if (piece.length > 1) pieces.push(piece)
  return pieces
}
