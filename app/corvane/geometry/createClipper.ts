import type Extent from './Extent'
import type Geometry from './Geometry'
import type { Position } from './Geometry'
import { intersect } from './geometryEngine'
import Point from './Point'
import Polygon from './Polygon'
import { clipRing, isInside } from './rings'

/** Clips many lines and polygons to one area. If its outline isn't near them, they are completely inside or outside. */
export default function createClipper(area: Polygon): (geometry: Geometry) => Geometry | null {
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
    if (isCut) return intersect(geometry, cropAround(area, extent))
    return isInside([xmin, ymin], rings) ? geometry : null
  }
}

/** The part of an area around a box. An overlay takes time for each corner, even for those far away. */
function cropAround({ rings, spatialReference }: Polygon, box: Extent): Polygon {
  const margin = Math.max(box.getWidth(), box.getHeight()) / 10
  const parts = rings.map((ring) => {
    const column = clipRing(clipRing(ring, 0, box.xmin - margin, 1), 0, box.xmax + margin, -1)
    return clipRing(clipRing(column, 1, box.ymin - margin, 1), 1, box.ymax + margin, -1)
  })
  return new Polygon({ rings: parts }).setSpatialReference(spatialReference)
}
