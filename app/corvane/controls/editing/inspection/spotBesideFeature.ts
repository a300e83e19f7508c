import Point from '../../../geometry/Point'
import ScreenPoint from '../../../geometry/ScreenPoint'
import type Graphic from '../../../graphic'
import type CorvaneMap from '../../../map'

/** Pixels: for the handles around a shape, and of a window at least. */
const [handles, height] = [30, 240]

/** Where a window leaves a line or an area free; null where there is no room for both. */
export default function spotBesideFeature(
  { geometry }: Graphic,
  map: CorvaneMap,
): { place: ScreenPoint; anchor: string } | null {
  const extent = geometry?.type === 'point' ? null : geometry?.getExtent()
  if (!extent) return null
  const { xmin, ymin, xmax, ymax, spatialReference } = extent
  const upperLeft = map.toScreen(new Point(xmin, ymax, spatialReference))
  const lowerRight = map.toScreen(new Point(xmax, ymin, spatialReference))
  const x = (upperLeft.x + lowerRight.x) / 2
  const { left, top, width, height: seen } = map.seenBox
  const side = x < left + width / 2 ? 'right' : 'left'
  if (x < left || x > left + width) return null
  const [above, below] = [upperLeft.y - handles, lowerRight.y + handles]
  if (below > top && below + height < top + seen)
    return { place: new ScreenPoint(x, below), anchor: `lower${side}` }
  if (above < top + seen && above - height > top)
    return { place: new ScreenPoint(x, above), anchor: `upper${side}` }
  return null
}
