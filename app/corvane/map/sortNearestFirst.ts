import type Geometry from '../geometry/Geometry'
import type Point from '../geometry/Point'
import type Polygon from '../geometry/Polygon'
import { isLoaded, project } from '../geometry/projection'
import type Graphic from '../graphic'
import type GraphicsLayer from '../layers/GraphicsLayer'
import { findNearestPoint } from './snapping'

const targets = { snapToPoint: true, snapToVertex: false, snapToEdge: true }

/** Pixels. Nobody aims more precisely, so a click this close to the centers of several markers means the largest. */
const aimTolerance = 1.5

/**
 * Sorts features by how likely a click at a point is meant for them: those under it first, then the rest by distance.
 * Of those under it, earlier lists come first, and within a list the feature that was hit closest to its center in
 * relation to its size, because a large marker is easier to hit than the small ones on top of it.
 */
export default function sortNearestFirst(lists: Graphic[][], point: Point, resolution: number): Graphic[] {
  return lists
    .flatMap((features, order) =>
      features.map((feature) => ({ feature, order, ...measureHit(feature, point, resolution) })),
    )
    .sort(
      (a, b) =>
        a.edgeDistance - b.edgeDistance ||
        a.order - b.order ||
        a.centerDistance - b.centerDistance ||
        b.radius - a.radius,
    )
    .map(({ feature }) => feature)
}

interface HitDistance {
  /** Pixels from the symbol's edge to the point, 0 if the symbol was hit. */
  edgeDistance: number
  /** The distance from the symbol's center as a fraction of `radius`. */
  centerDistance: number
  /** Pixels from the symbol's center to its edge. */
  radius: number
}

/** For an area that contains the point: it comes before its neighbors, however close their edges are. */
const inside: HitDistance = { edgeDistance: 0, centerDistance: 0, radius: Number.MAX_VALUE }

function measureHit(feature: Graphic, point: Point, resolution: number): HitDistance {
  const geometry = convertGeometry(feature, point)
  if (!geometry) return { ...inside, edgeDistance: Number.MAX_VALUE }
  if (geometry.type === 'polygon' && (geometry as Polygon).contains(point)) return inside
  const nearest = findNearestPoint(geometry, point, Number.POSITIVE_INFINITY, targets)
  if (!nearest) return inside
  const distance = Math.hypot(nearest.x - point.x, nearest.y - point.y) / resolution
  const radius = Math.max(2, getSymbolSize(feature) / 2)
  return {
    edgeDistance: Math.max(0, Math.round(distance - radius)),
    centerDistance: Math.max(0, distance - aimTolerance) / radius,
    radius,
  }
}

/** The feature's shape in the coordinate system of a point, because features from files are in degrees. */
function convertGeometry({ geometry }: Graphic, { spatialReference: to }: Point): Geometry | null {
  const from = geometry?.spatialReference
  return from && !from.equals(to) && isLoaded(from) ? project(geometry!, to) : geometry
}

/** The size of the feature's marker, or the width of its line, in pixels. */
function getSymbolSize(feature: Graphic): number {
  const layer = feature.getLayer() as Partial<GraphicsLayer> | null
  const symbol = feature.symbol ?? layer?.renderer?.getSymbol(feature)
  const { size, width } = (symbol ?? {}) as { size?: number; width?: number }
  return size ?? width ?? 0
}
