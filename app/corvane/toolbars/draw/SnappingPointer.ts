import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import type Point from '../../geometry/Point'
import type CorvaneMap from '../../map'
import type { MapPointerEvent } from '../../map/events'

/** The pointer's location on the map, or the point that it snaps to. */
export default class SnappingPointer {
  #snappedPoints = new WeakMap<MapPointerEvent, Point | null>()

  constructor(private map: CorvaneMap) {}

  /** Turns on snapping until the handle is removed, if the map supports it. */
  startSnapping(): Handle {
    const { map } = this
    const { snappingManager } = map
    if (!snappingManager) return handles()
    snappingManager._startSelectionLayerQuery()
    snappingManager._setUpSnapping()
    // Snap on each press and release: fingers don't move there first, and clicks may be reported late.
    const snap = (event: MapPointerEvent) => {
      snappingManager._onSnappingMouseMoveHandler(event)
      this.#snappedPoints.set(event, snappingManager._snappingPoint)
    }
    return handles(map.on('mouse-down', snap), map.on('mouse-up', snap), {
      remove() {
        snappingManager._stopSelectionLayerQuery()
        snappingManager._killOffSnapping()
      },
    })
  }

  /** The location of an event, as a new point. */
  pointOf(event: MapPointerEvent): Point {
    const snapped = this.#snappedPoints.get(event)
    const point = snapped === undefined ? this.map.snappingManager?._snappingPoint : snapped
    return (point ?? event.mapPoint).offset(0, 0)
  }
}
