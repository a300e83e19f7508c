import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import type Geometry from '../../geometry/Geometry'
import type Point from '../../geometry/Point'
import type { MapPointerEvent } from '../../map/events'
import takeClicks, { type Clicks } from '../../map/takeClicks'
import HeldPointer from '../../toolbars/draw/HeldPointer'
import type Measurement from '../Measurement'

/** An active measuring tool. It takes the map's clicks, and releases them when it is destroyed. */
export default abstract class MapTool {
  protected readonly map
  #clicks: Clicks
  #asked = new AbortController()

  constructor(protected control: Measurement) {
    const map = control.map!
    this.map = map
    this.#clicks = takeClicks(map, () => this.#work(), { node: control.domNode })
  }

  #work(): Handle {
    const { map } = this
    const { navigationManager, isDoubleClickZoom } = map
    const pointer = new HeldPointer(map)
    navigationManager.setImmediateClick(true)
    map.disableDoubleClickZoom()
    this.control._showAtWork(true)
    return handles(
      // Snapping has to listen first, so that its point is known when the tool handles an event.
      pointer.startSnapping(),
      map.on('click', (event) => this.click(pointer.placeOf(event))),
      map.on('mouse-move', (event) => this.move(pointer.placeOf(event))),
      map.on('mouse-out', () => this.leave()),
      map.on('dbl-click', (event) => this.doubleClick(event)),
      map.on('key-down', ({ key }) => key === 'Escape' && this.escape()),
      {
        remove: () => {
          navigationManager.setImmediateClick(false)
          if (isDoubleClickZoom) map.enableDoubleClickZoom()
          this.leave()
          this.control._showAtWork(false)
        },
      },
    )
  }

  /** Takes the clicks back when the user returns from another tool. */
  resume(): void {
    this.#clicks.takeAgain()
  }

  destroy(): void {
    this.forget()
    this.#clicks.remove()
  }

  /**
   * Makes the tool ignore responses to pending requests. The response to the next request is valid until the returned
   * signal is aborted.
   */
  protected forget(): AbortSignal {
    this.#asked.abort()
    this.#asked = new AbortController()
    return this.#asked.signal
  }

  /** Measures a given geometry instead of clicks. */
  abstract measure(geometry: Geometry): void
  /** Shows the last result in the new unit. */
  abstract changeUnit(): void
  /** Prepares for a new measurement. */
  abstract clear(): void

  protected abstract click(place: Point): void
  protected abstract move(place: Point): void
  protected abstract leave(): void
  protected doubleClick(_event: MapPointerEvent): void {}
  protected escape(): void {}
}
