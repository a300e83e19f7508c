import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import type Geometry from '../../geometry/Geometry'
import type Point from '../../geometry/Point'
import type { MapPointerEvent } from '../../map/events'
import takeClicks, { type Clicks } from '../../map/takeClicks'
import HeldPointer from '../../toolbars/draw/HeldPointer'
import type Measurement from '../Measurement'

/** A measuring tool for as long as it is chosen: it has the map's clicks, and gives all back when it goes. */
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
      // It comes first, so that it has found its place when an event is measured.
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

  /** The user is back at it after another tool. */
  resume(): void {
    this.#clicks.takeAgain()
  }

  destroy(): void {
    this.forget()
    this.#clicks.remove()
  }

  /** Answers that are on their way change nothing any more; the next one counts until its signal is aborted. */
  protected forget(): AbortSignal {
    this.#asked.abort()
    this.#asked = new AbortController()
    return this.#asked.signal
  }

  /** Measures what is given in the place of clicks. */
  abstract measure(geometry: Geometry): void
  /** Writes what was measured last in another unit. */
  abstract changeUnit(): void
  /** Forgets what was measured. */
  abstract clear(): void

  protected abstract click(place: Point): void
  protected abstract move(place: Point): void
  protected abstract leave(): void
  protected doubleClick(_event: MapPointerEvent): void {}
  protected escape(): void {}
}
