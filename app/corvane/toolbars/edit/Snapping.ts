import type Point from '../../geometry/Point'
import type Graphic from '../../graphic'
import type CorvaneMap from '../../map'

/** Holds what is dragged to what lies near it, on a map that does. */
export default class Snapping {
  #manager

  /** The dragged graphic is not held to where it was. */
  constructor(map: CorvaneMap, graphic: Graphic) {
    this.#manager = map.snappingManager
    this.#manager?._setUpSnapping()
    this.#manager?._setGraphic(graphic)
  }

  /** The place that the pointer is held to, none when it is free. */
  end(): Point | null {
    const place = this.#manager?._snappingPoint ?? null
    this.#manager?._killOffSnapping()
    this.#manager?._setGraphic(null)
    return place
  }
}
