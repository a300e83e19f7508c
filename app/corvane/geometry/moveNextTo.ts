import groupRings from 'rules/shapes/groupRings'
import type Geometry from './Geometry'
import type { Position } from './Geometry'
import { simplify } from './geometryEngine'
import Polygon from './Polygon'
import Polyline from './Polyline'
import { worldWidth } from './worlds'

/**
 * Moves the parts of a line or polygon next to another shape on the map, and joins them. Services cut geometries at the
 * date line and store the rest on the other side of the world. Returns the geometry itself if nothing has to move.
 */
export default function moveNextTo<T extends Geometry>(geometry: T, other: Geometry): T {
  const { spatialReference } = geometry
  const width = worldWidth(spatialReference)
  const centerX = other.getExtent()?.getCenter().x
  if (!width || centerX === undefined) return geometry
  /** Snaps coordinates to the date line, so that both parts meet exactly there even if a service has rounded them. */
  const snapToDateLine = (x: number) => {
    const dateLine = (Math.floor(x / width) + 0.5) * width
    return Math.abs(x - dateLine) < width * 1e-9 ? dateLine : x
  }
  let isMoved = false
  const move = (part: Position[], outline = part): Position[] => {
    const { xmin, xmax } = new Polyline({ paths: [outline] }).getExtent()!
    const shift = Math.round((centerX - (xmin + xmax) / 2) / width) * width
    isMoved ||= shift !== 0
    return part.map(([x, ...rest]) => [snapToDateLine(x! + shift), ...rest])
  }
  if (geometry instanceof Polyline) {
    const paths = geometry.paths.map((path) => move(path))
    return isMoved
      ? (new Polyline({ paths }).setSpatialReference(spatialReference) as Geometry as T)
      : geometry
  }
  if (!(geometry instanceof Polygon)) return geometry
  // Holes move with their outer ring.
  const rings = groupRings(geometry.rings).flatMap((group) => group.map((ring) => move(ring, group[0])))
  return isMoved
    ? (simplify(new Polygon({ rings }).setSpatialReference(spatialReference)) as Geometry as T)
    : geometry
}
