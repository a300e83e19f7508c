import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import type Point from '../../geometry/Point'
import type CorvaneMap from '../../map'
import type { MapPointerEvent } from '../../map/events'

/** Where the pointer is on the map, or what the map's snapping holds it to. */
export default class HeldPointer {
  #held = new WeakMap<MapPointerEvent, Point | null>()

  constructor(private map: CorvaneMap) {}

  /** Snaps, on a map that does, until the handle is removed. */
  startSnapping(): Handle {
    const { map } = this
    const { snappingManager } = map
    if (!snappingManager) return handles()
    snappingManager._startSelectionLayerQuery()
    snappingManager._setUpSnapping()
    // A finger comes down without having moved there, and a click may be told when the pointer has gone on.
    const hold = (event: MapPointerEvent) => {
      snappingManager._onSnappingMouseMoveHandler(event)
      this.#held.set(event, snappingManager._snappingPoint)
    }
    return handles(map.on('mouse-down', hold), map.on('mouse-up', hold), {
      remove() {
        snappingManager._stopSelectionLayerQuery()
        snappingManager._killOffSnapping()
      },
    })
  }

  /** A point of its own. */
  placeOf(event: MapPointerEvent): Point {
    const held = this.#held.get(event)
    const place = held === undefined ? this.map.snappingManager?._snappingPoint : held
    return (place ?? event.mapPoint).offset(0, 0)
  }
}
