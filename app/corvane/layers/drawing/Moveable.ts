import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import type CorvaneMap from '../../map'
import type { MapPointerEvent } from '../../map/events'
import type DrawnShape from './DrawnShape'
import type { ShapeChild } from './DrawnShape'
import { asMatrix, type Pixel } from './matrix'

export interface MoveEvents {
  'move-start': { event: MapPointerEvent }
  'first-move': { event: MapPointerEvent }
  /** Told before the shape follows; `dx` and `dy` are pixels since the last time. */
  moving: { event: MapPointerEvent; dx: number; dy: number }
  'move-stop': { event: MapPointerEvent }
}

/**
 * Lets the pointer drag what is drawn of a graphic, or one marker of a multipoint, while the map stays. The
 * drag lasts until release, also outside the map. Only the shape's transform changes, never the geometry.
 */
export default class Moveable extends Evented<MoveEvents> {
  #handle: Handle
  #last: Pixel | null = null
  #isMoving = false

  /** Without `follows`, the shape stays and the listeners decide what the drag does. */
  constructor(
    map: CorvaneMap,
    readonly shape: DrawnShape | ShapeChild,
    private follows = true,
  ) {
    super()
    this.#handle = handles(
      map.on('mouse-down', (event) => this.#press(event)),
      map.on('mouse-drag', (event) => this.#last && this.#drag(event, this.#last)),
      map.on('mouse-up', (event) => this.#release(event)),
    )
  }

  destroy(): void {
    this.#handle.remove()
    this.#last = null
  }

  #press(event: MapPointerEvent): void {
    const { shape } = this
    const whole = 'parent' in shape ? shape.parent : shape
    if (event.graphic !== whole.graphic) return
    if ('parent' in shape && whole.indexAt(event.screenPoint) !== shape.index) return
    event.preventDefault()
    this.#last = event.screenPoint
    this.#isMoving = false
    this.emit('move-start', { event })
  }

  #drag(event: MapPointerEvent, last: Pixel): void {
    if (!this.#isMoving) this.emit('first-move', { event })
    this.#isMoving = true
    const [dx, dy] = [event.screenPoint.x - last.x, event.screenPoint.y - last.y]
    this.#last = event.screenPoint
    this.emit('moving', { event, dx, dy })
    if (!this.follows) return
    const now = asMatrix(this.shape.getTransform() ?? {})
    this.shape.setTransform({ ...now, dx: now.dx + dx, dy: now.dy + dy })
  }

  #release(event: MapPointerEvent): void {
    if (!this.#last) return
    this.#last = null
    this.emit('move-stop', { event })
  }
}
