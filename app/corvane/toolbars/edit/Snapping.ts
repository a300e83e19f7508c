import type Point from '../../geometry/Point'
import type Graphic from '../../graphic'
import type CorvaneMap from '../../map'

/** Snaps what the user drags to features nearby, if the map supports it. */
export default class Snapping {
  #manager

  /** A dragged point doesn't snap to itself, and a dragged vertex doesn't snap to the edges of its graphic. */
  constructor(map: CorvaneMap, graphic: Graphic) {
    this.#manager = map.snappingManager
    this.#manager?._setUpSnapping()
    this.#manager?._setGraphic(graphic)
  }

  /** Ends snapping. Returns the point that the pointer snapped to, or null. */
  end(): Point | null {
    const point = this.#manager?._snappingPoint ?? null
    this.#manager?._killOffSnapping()
    this.#manager?._setGraphic(null)
    return point
  }
}
