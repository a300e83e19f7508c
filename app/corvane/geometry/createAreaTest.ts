import IndexedPointInAreaLocator from 'jsts/org/locationtech/jts/algorithm/locate/IndexedPointInAreaLocator.js'
import Coordinate from 'jsts/org/locationtech/jts/geom/Coordinate.js'
import Location from 'jsts/org/locationtech/jts/geom/Location.js'
import { toShape } from './engine/shapes'
import type Polygon from './Polygon'

interface Coordinates {
  x: number
  y: number
}

/** Returns a function that tests whether a point is inside a polygon or on its outline. It is fast for many points. */
export default function createAreaTest(area: Polygon): (point: Coordinates) => boolean {
  const extent = area.getExtent()
  if (!extent) return () => false
  const { xmin, ymin, xmax, ymax } = extent
  const locator = new IndexedPointInAreaLocator(toShape(area))
  return ({ x, y }) =>
    x >= xmin &&
    x <= xmax &&
    y >= ymin &&
    y <= ymax &&
    locator.locate(new Coordinate(x, y)) !== Location.EXTERIOR
}
