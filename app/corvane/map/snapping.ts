import type Extent from '../geometry/Extent'
import type Geometry from '../geometry/Geometry'
import type { Position } from '../geometry/Geometry'
import type Multipoint from '../geometry/Multipoint'
import type Point from '../geometry/Point'
import type Polygon from '../geometry/Polygon'
import type Polyline from '../geometry/Polyline'

/** Which parts of a layer's geometries the pointer snaps to. */
export interface SnapTargets {
  snapToPoint: boolean
  snapToVertex: boolean
  snapToEdge: boolean
}

export interface Coordinates {
  x: number
  y: number
}

/**
 * The point on a geometry that is nearest to `at`; null if it is beyond `maxDistance`. Corners take precedence over
 * edges.
 */
export function findNearestPoint(
  geometry: Geometry,
  at: Coordinates,
  maxDistance: number,
  targets: SnapTargets,
): Coordinates | null {
  const { snapToPoint, snapToVertex, snapToEdge } = targets
  switch (geometry.type) {
    case 'point': {
      const { x, y } = geometry as Point
      return snapToPoint ? findNearestVertex([[[x, y]]], at, maxDistance) : null
    }
    case 'multipoint':
      return snapToPoint ? findNearestVertex([(geometry as Multipoint).points], at, maxDistance) : null
    default: {
      const parts = partsOf(geometry)
      return (
        (snapToVertex ? findNearestVertex(parts, at, maxDistance) : null) ??
        (snapToEdge ? findNearestEdgePoint(parts, at, maxDistance) : null)
      )
    }
  }
}

function partsOf(geometry: Geometry): Position[][] {
  if (geometry.type === 'polyline') return (geometry as Polyline).paths
  if (geometry.type === 'polygon') return (geometry as Polygon).rings
  const { xmin, ymin, xmax, ymax } = geometry as Extent
  return [[...[[xmin, ymin], [xmin, ymax], [xmax, ymax], [xmax, ymin], [xmin, ymin]]]] // biome-ignore format: corners
}

function findNearestVertex(parts: Position[][], at: Coordinates, maxDistance: number): Coordinates | null {
  let best: Coordinates | null = null
  let minDistance = maxDistance ** 2
  for (const part of parts) {
    for (const [x, y] of part as [number, number][]) {
      const distance = (x - at.x) ** 2 + (y - at.y) ** 2
      if (distance > minDistance) continue
      minDistance = distance
      best = { x, y }
    }
  }
  return best
}

function findNearestEdgePoint(parts: Position[][], at: Coordinates, maxDistance: number): Coordinates | null {
  let best: Coordinates | null = null
  let minDistance = maxDistance ** 2
  for (const part of parts) {
    for (let i = 1; i < part.length; i++) {
      const [x0, y0] = part[i - 1] as [number, number]
      const [x1, y1] = part[i] as [number, number]
      const [dx, dy] = [x1 - x0, y1 - y0]
      const fraction = ((at.x - x0) * dx + (at.y - y0) * dy) / (dx * dx + dy * dy || 1)
      const clamped = Math.min(1, Math.max(0, fraction))
      const point = { x: x0 + clamped * dx, y: y0 + clamped * dy }
      const distance = (point.x - at.x) ** 2 + (point.y - at.y) ** 2
      if (distance > minDistance) continue
      minDistance = distance
      best = point
    }
  }
  return best
}
