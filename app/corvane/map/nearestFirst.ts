import type Geometry from '../geometry/Geometry'
import type Point from '../geometry/Point'
import type Polygon from '../geometry/Polygon'
import { isLoaded, project } from '../geometry/projection'
import type Graphic from '../graphic'
import type GraphicsLayer from '../layers/GraphicsLayer'
import { nearestOn } from './snapping'

const targets = { snapToPoint: true, snapToVertex: false, snapToEdge: true }

/** Pixels that nobody aims better than: where marks lie on one another as closely, the largest is meant. */
const aim = 1.5

/**
 * Puts what lies under a place first, then the rest by distance. Of several under it those of the upper lists come
 * first, and in a list the one that was aimed at best: a large mark is easier to hit than the small ones on it.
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
  /** Pixels beside what is drawn. */
  beside: number
  /** The part of the way from its middle to its edge. */
  aside: number
  /** Pixels from its middle to its edge. */
  reach: number
}

/** The area that a place lies in comes before its neighbours, however near their edges are. */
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

/** In the system of a place: files have theirs in degrees. */
function shapeOf({ geometry }: Graphic, { spatialReference: to }: Point): Geometry | null {
  const from = geometry?.spatialReference
  return from && !from.equals(to) && isLoaded(from) ? project(geometry!, to) : geometry
}

/** Pixels across the mark or the line that a feature is drawn with. */
function widthOf(feature: Graphic): number {
  const layer = feature.getLayer() as Partial<GraphicsLayer> | null
  const symbol = feature.symbol ?? layer?.renderer?.getSymbol(feature)
  const { size, width } = (symbol ?? {}) as { size?: number; width?: number }
  return size ?? width ?? 0
}
