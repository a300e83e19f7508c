import Point from '../../../geometry/Point'
import ScreenPoint from '../../../geometry/ScreenPoint'
import type Graphic from '../../../graphic'
import type CorvaneMap from '../../../map'

/** Pixels: the space for the handles around a shape, and the minimum height of a window. */
const [handleMargin, minHeight] = [30, 240]

/** Where to put a window so that it doesn't cover a line or an area. Null for points, or if there is no room. */
export default function findWindowPosition(
  { geometry }: Graphic,
  map: CorvaneMap,
): { point: ScreenPoint; anchor: string } | null {
  const extent = geometry?.type === 'point' ? null : geometry?.getExtent()
  if (!extent) return null
  const { xmin, ymin, xmax, ymax, spatialReference } = extent
  const upperLeft = map.toScreen(new Point(xmin, ymax, spatialReference))
  const lowerRight = map.toScreen(new Point(xmax, ymin, spatialReference))
  const x = (upperLeft.x + lowerRight.x) / 2
  const { left, top, width, height: visibleHeight } = map.visibleBox
  const side = x < left + width / 2 ? 'right' : 'left'
  if (x < left || x > left + width) return null
  const [above, below] = [upperLeft.y - handleMargin, lowerRight.y + handleMargin]
  if (below > top && below + minHeight < top + visibleHeight)
    return { point: new ScreenPoint(x, below), anchor: `lower${side}` }
  if (above < top + visibleHeight && above - minHeight > top)
    return { point: new ScreenPoint(x, above), anchor: `upper${side}` }
  return null
}
