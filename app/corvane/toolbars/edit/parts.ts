import type Geometry from '../../geometry/Geometry'
import type { Position } from '../../geometry/Geometry'
import { fromJson } from '../../geometry/jsonUtils'
import Multipoint from '../../geometry/Multipoint'
import Polygon from '../../geometry/Polygon'
import Polyline from '../../geometry/Polyline'

/** The vertices of each part, without the closing point of rings. */
export function verticesOf(geometry: Geometry): Position[][] {
  const parts = partsOf(geometry)
  return geometry instanceof Polygon
    ? parts.map((ring) => (isClosed(ring) ? ring.slice(0, -1) : ring))
    : parts
}

/** The midpoints of the segments between vertices. A ring also has one on its closing segment. */
export function midpointsOf(vertices: Position[], isRing: boolean): Position[] {
  const ends = isRing && vertices.length > 2 ? [...vertices.slice(1), vertices[0]!] : vertices.slice(1)
  return ends.map((end, index) => midpointOf(vertices[index]!, end))
}

/** Z and M values are included. */
export function midpointOf(start: Position, end: Position): Position {
  return start.map((value, index) => (value + end[index]!) / 2)
}

/** A copy with changes to the vertices of one part. Rings stay closed. */
export function withPart<T extends Geometry>(
  geometry: T,
  partIndex: number,
  change: (vertices: Position[]) => void,
): T {
  const copy = fromJson(geometry.toJson()) as Geometry as T
  const vertices = partsOf(copy)[partIndex]!
  const isRing = copy instanceof Polygon && isClosed(vertices)
  if (isRing) vertices.pop()
  change(vertices)
  if (isRing) vertices.push([...vertices[0]!])
  return copy
}

function partsOf(geometry: Geometry): Position[][] {
  if (geometry instanceof Polygon) return geometry.rings
  if (geometry instanceof Polyline) return geometry.paths
  return geometry instanceof Multipoint ? [geometry.points] : []
}

function isClosed(ring: Position[]): boolean {
  const [first, last] = [ring[0], ring.at(-1)]
  return ring.length > 1 && first![0] === last![0] && first![1] === last![1]
}
