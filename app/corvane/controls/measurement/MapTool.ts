import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import type Geometry from '../../geometry/Geometry'
import type Point from '../../geometry/Point'
import type { MapPointerEvent } from '../../map/events'
import takeClicks, { type Clicks } from '../../map/takeClicks'
import SnappingPointer from '../../toolbars/draw/SnappingPointer'
import type Measurement from '../Measurement'

/** An active measuring tool. It takes the map's clicks, and releases them when it is destroyed. */
export default abstract class MapTool {
  protected readonly map
  #clicks: Clicks
  #abortController = new AbortController()

  constructor(protected control: Measurement) {
    const map = control.map!
    this.map = map
    this.#clicks = takeClicks(map, () => this.#activate(), { node: control.domNode })
  }

  #activate(): Handle {
    const { map } = this
    const { navigationManager, isDoubleClickZoom } = map
    const pointer = new SnappingPointer(map)
    navigationManager.setImmediateClick(true)
    map.disableDoubleClickZoom()
    this.control._updateButtons(true)
    return handles(
      // Snapping has to listen first, so that its point is known when the tool handles an event.
      pointer.startSnapping(),
      map.on('click', (event) => this.click(pointer.pointOf(event))),
      map.on('mouse-move', (event) => this.move(pointer.pointOf(event))),
      map.on('mouse-out', () => this.leave()),
      map.on('dbl-click', (event) => this.doubleClick(event)),
      map.on('key-down', ({ key }) => key === 'Escape' && this.escape()),
      {
        remove: () => {
          navigationManager.setImmediateClick(false)
          if (isDoubleClickZoom) map.enableDoubleClickZoom()
          this.leave()
          this.control._updateButtons(false)
        },
      },
    )
  }

  /** Takes the clicks back when the user returns from another tool. */
  resume(): void {
    this.#clicks.reclaim()
  }

  destroy(): void {
    this.cancelRequests()
    this.#clicks.remove()
  }

  /**
   * Makes the tool ignore responses to pending requests. The response to the next request is valid until the returned
   * signal is aborted.
   */
  protected cancelRequests(): AbortSignal {
    this.#abortController.abort()
    this.#abortController = new AbortController()
    return this.#abortController.signal
  }

  /** Measures a given geometry instead of clicks. */
  abstract measure(geometry: Geometry): void
  /** Shows the last result in the new unit. */
  abstract changeUnit(): void
  /** Prepares for a new measurement. */
  abstract clear(): void

  protected abstract click(point: Point): void
  protected abstract move(point: Point): void
  protected abstract leave(): void
  protected doubleClick(_event: MapPointerEvent): void {}
  protected escape(): void {}
}
