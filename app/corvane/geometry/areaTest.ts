import IndexedPointInAreaLocator from 'jsts/org/locationtech/jts/algorithm/locate/IndexedPointInAreaLocator.js'
import Coordinate from 'jsts/org/locationtech/jts/geom/Coordinate.js'
import Location from 'jsts/org/locationtech/jts/geom/Location.js'
import { toShape } from './engine/shapes'
import type Polygon from './Polygon'

interface Place {
  x: number
  y: number
}

/** Tells of many places whether they lie within an area or on its outline, sooner than a question for each. */
export default function areaTest(area: Polygon): (place: Place) => boolean {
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
