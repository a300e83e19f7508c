import type Geometry from '../geometry/Geometry'
import type Point from '../geometry/Point'
import type Polygon from '../geometry/Polygon'
import { isLoaded, project } from '../geometry/projection'
import type Graphic from '../graphic'
import type GraphicsLayer from '../layers/GraphicsLayer'
import { nearestOn } from './snapping'

const targets = { snapToPoint: true, snapToVertex: false, snapToEdge: true }

/** Pixels. Nobody aims more precisely, so a click this close to the centers of several markers means the largest. */
const aim = 1.5

/**
 * Sorts features by how likely a click at a place is meant for them: those under it first, then the rest by distance.
 * Of those under it, earlier lists come first, and within a list the feature that was hit closest to its center in
 * relation to its size, because a large marker is easier to hit than the small ones on top of it.
 */
export default function nearestFirst(lists: Graphic[][], place: Point, resolution: number): Graphic[] {
  return lists
    .flatMap((features, order) =>
      features.map((feature) => ({ feature, order, ...missOf(feature, place, resolution) })),
    )
    .sort((a, b) => a.beside - b.beside || a.order - b.order || a.aside - b.aside || b.reach - a.reach)
    .map(({ feature }) => feature)
}

interface Miss {
  /** Pixels from the symbol's edge to the place, 0 if the symbol was hit. */
  beside: number
  /** The distance from the symbol's center as a fraction of `reach`. */
  aside: number
  /** Pixels from the symbol's center to its edge. */
  reach: number
}

/** For an area that contains the place: it comes before its neighbors, however close their edges are. */
const hit: Miss = { beside: 0, aside: 0, reach: Number.MAX_VALUE }

function missOf(feature: Graphic, place: Point, resolution: number): Miss {
  const geometry = shapeOf(feature, place)
  if (!geometry) return { ...hit, beside: Number.MAX_VALUE }
  if (geometry.type === 'polygon' && (geometry as Polygon).contains(place)) return hit
  const nearest = nearestOn(geometry, place, Number.POSITIVE_INFINITY, targets)
  if (!nearest) return hit
  const distance = Math.hypot(nearest.x - place.x, nearest.y - place.y) / resolution
  const reach = Math.max(2, widthOf(feature) / 2)
  return {
    beside: Math.max(0, Math.round(distance - reach)),
    aside: Math.max(0, distance - aim) / reach,
    reach,
  }
}

/** The feature's shape in the coordinate system of a point, because features from files are in degrees. */
function shapeOf({ geometry }: Graphic, { spatialReference: to }: Point): Geometry | null {
  const from = geometry?.spatialReference
  return from && !from.equals(to) && isLoaded(from) ? project(geometry!, to) : geometry
}

/** The size of the feature's marker, or the width of its line, in pixels. */
function widthOf(feature: Graphic): number {
  const layer = feature.getLayer() as Partial<GraphicsLayer> | null
  const symbol = feature.symbol ?? layer?.renderer?.getSymbol(feature)
  const { size, width } = (symbol ?? {}) as { size?: number; width?: number }
  return size ?? width ?? 0
}
