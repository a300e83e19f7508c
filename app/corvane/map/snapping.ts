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

export interface Place {
  x: number
  y: number
}

/**
 * The point on a geometry that is nearest to `at`; null if it is beyond `reach`. Corners take precedence over edges.
 */
export function nearestOn(geometry: Geometry, at: Place, reach: number, targets: SnapTargets): Place | null {
  const { snapToPoint, snapToVertex, snapToEdge } = targets
  switch (geometry.type) {
    case 'point': {
      const { x, y } = geometry as Point
      return snapToPoint ? nearestVertex([[[x, y]]], at, reach) : null
    }
    case 'multipoint':
      return snapToPoint ? nearestVertex([(geometry as Multipoint).points], at, reach) : null
    default: {
      const parts = partsOf(geometry)
      return (
        (snapToVertex ? nearestVertex(parts, at, reach) : null) ??
        (snapToEdge ? nearestEdge(parts, at, reach) : null)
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

function nearestVertex(parts: Position[][], at: Place, reach: number): Place | null {
  let best: Place | null = null
  let least = reach ** 2
  for (const part of parts) {
    for (const [x, y] of part as [number, number][]) {
      const distance = (x - at.x) ** 2 + (y - at.y) ** 2
      if (distance > least) continue
      least = distance
      best = { x, y }
    }
  }
  return best
}

function nearestEdge(parts: Position[][], at: Place, reach: number): Place | null {
  let best: Place | null = null
  let least = reach ** 2
  for (const part of parts) {
    for (let i = 1; i < part.length; i++) {
      const [x0, y0] = part[i - 1] as [number, number]
      const [x1, y1] = part[i] as [number, number]
      const [dx, dy] = [x1 - x0, y1 - y0]
      const along = ((at.x - x0) * dx + (at.y - y0) * dy) / (dx * dx + dy * dy || 1)
      const held = Math.min(1, Math.max(0, along))
      const place = { x: x0 + held * dx, y: y0 + held * dy }
      const distance = (place.x - at.x) ** 2 + (place.y - at.y) ** 2
      if (distance > least) continue
      least = distance
      best = place
    }
  }
  return best
}
