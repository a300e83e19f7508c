import type Geometry from './Geometry'
import type { Position } from './Geometry'
import { intersect } from './geometryEngine'
import Point from './Point'
import type Polygon from './Polygon'
import { liesWithin } from './rings'

/** Cuts many lines and areas to one area. What its outline doesn't come near lies inside or outside as a whole. */
export default function clipTo(area: Polygon): (geometry: Geometry) => Geometry | null {
  const { rings } = area
  return (geometry) => {
    const extent = geometry.getExtent()
    if (!extent || geometry instanceof Point) return intersect(geometry, area)
    const { xmin, ymin, xmax, ymax } = extent
    const isNear = ([ax, ay]: Position, [bx, by]: Position) =>
      Math.max(ax!, bx!) >= xmin &&
      Math.min(ax!, bx!) <= xmax &&
      Math.max(ay!, by!) >= ymin &&
      Math.min(ay!, by!) <= ymax
    const isCut = rings.some((ring) => ring.some((to, index) => index > 0 && isNear(ring[index - 1]!, to)))
    if (isCut) return intersect(geometry, area)
    return liesWithin([xmin, ymin], rings) ? geometry : null
  }
}
