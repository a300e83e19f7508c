import Extent from './Extent'
import type Geometry from './Geometry'
import type { Position } from './Geometry'
import Multipoint from './Multipoint'
import Point from './Point'
import Polygon from './Polygon'
import Polyline from './Polyline'
import { clipRing, findCrossing } from './rings'
import transform from './transform'
import { worldIndexOf, worldWidth } from './worlds'

/**
 * Moves a geometry into the normal range of coordinates. Whatever is beyond the date line continues on the other side,
 * and shapes that cross the line are cut there. Returns the geometry itself if nothing has to change.
 */
export function normalize(geometry: Geometry): Geometry {
  const width = worldWidth(geometry.spatialReference)
  const extent = width ? geometry.getExtent() : null
  if (!extent || (extent.xmin >= -width / 2 && extent.xmax <= width / 2)) return geometry
  if (geometry instanceof Point) return geometry.normalize()
  if (geometry instanceof Multipoint)
    return transform(geometry, ([x, y]) => [x - worldIndexOf(x, width) * width, y])
  // An extent that is wider than the world covers all of it.
  if (geometry instanceof Extent && extent.getWidth() >= width)
    return new Extent(-width / 2, extent.ymin, width / 2, extent.ymax, extent.spatialReference)

  const first = worldIndexOf(extent.xmin, width)
  const last = Math.max(first, worldIndexOf(extent.xmax, width) - (isEdge(extent.xmax, width) ? 1 : 0))
  if (first === last) return transform(geometry, ([x, y]) => [x - first * width, y])
  const parts = { paths: [] as Position[][], rings: [] as Position[][] }
  for (let worldIndex = first; worldIndex <= last; worldIndex++) {
    const [west, east] = [(worldIndex - 0.5) * width, (worldIndex + 0.5) * width]
    const shift = ([x, y, ...rest]: Position) => [x! - worldIndex * width, y!, ...rest]
    if (geometry instanceof Polyline) {
      for (const path of geometry.paths)
        parts.paths.push(...clipPath(path, west, east).map((piece) => piece.map(shift)))
    } else {
      const { rings } = geometry instanceof Extent ? Polygon.fromExtent(geometry) : (geometry as Polygon)
      for (const ring of rings) {
        const piece = clipRing(clipRing(ring, 0, west, 1), 0, east, -1)
        if (piece.length > 3) parts.rings.push(piece.map(shift))
      }
    }
  }
  const result =
    geometry instanceof Polyline ? new Polyline({ paths: parts.paths }) : new Polygon({ rings: parts.rings })
  return result.setSpatialReference(geometry.spatialReference)
}

function isEdge(x: number, width: number): boolean {
  return Math.abs((x + width / 2) % width) < width * 1e-12
}

function clipPath(path: Position[], west: number, east: number): Position[][] {
  const pieces: Position[][] = []
  let piece: Position[] = []
  const isIn = ([x]: Position) => x! >= west && x! <= east
  const endPiece = () => {
    if (piece.length > 1) pieces.push(piece)
    piece = []
  }
  path.forEach((to, index) => {
    const from = path[index - 1]
    if (from) {
      // In the order in which the segment crosses them.
      const crossings = [west, east]
        .filter((meridian) => (from[0]! - meridian) * (to[0]! - meridian) < 0)
        .sort((a, b) => Math.abs(a - from[0]!) - Math.abs(b - from[0]!))
      for (const meridian of crossings) {
        piece.push(findCrossing(from, to, 0, meridian))
        if (piece.length > 1) endPiece()
      }
    }
    if (isIn(to)) piece.push(to)
    else endPiece()
  })
  endPiece()
  return pieces
}

const normalizeUtils = { normalize }

export default normalizeUtils
