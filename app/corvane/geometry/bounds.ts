import type SpatialReference from '../SpatialReference'
import Extent from './Extent'
import type { Position } from './Geometry'

/** The extent around all parts, or null if they have no positions. */
export function extentOf(parts: Position[][], spatialReference: SpatialReference): Extent | null {
  let [xmin, ymin, xmax, ymax] = [
    Number.POSITIVE_INFINITY,
    Number.POSITIVE_INFINITY,
    Number.NEGATIVE_INFINITY,
    Number.NEGATIVE_INFINITY,
  ]
  for (const part of parts) {
    for (const [x, y] of part as [number, number][]) {
      if (x < xmin) xmin = x
      if (x > xmax) xmax = x
      if (y < ymin) ymin = y
      if (y > ymax) ymax = y
    }
  }
  return xmin <= xmax ? new Extent(xmin, ymin, xmax, ymax, spatialReference) : null
}
