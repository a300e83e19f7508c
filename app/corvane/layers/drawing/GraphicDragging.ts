import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import ScreenPoint from '../../geometry/ScreenPoint'
import { worldWidth } from '../../geometry/worlds'
import type Graphic from '../../graphic'
import type CorvaneMap from '../../map'
import type { MapPointerEvent } from '../../map/events'
import type Layer from '../layer'
import type { Movable } from './DrawnShape'
import { asMatrix, type Pixel } from './matrix'

/** Something that the pointer can drag, with callbacks for each step. */
export interface Grip {
  /** Moves with the pointer. Null if the drag does something else. */
  readonly shape: Movable | null
  /** The CSS cursor while the pointer is over it. */
  readonly cursor: string
  enter?(event: MapPointerEvent): void
  leave?(event: MapPointerEvent): void
  press(event: MapPointerEvent): void
  /** Called before the first move. */
  startMove(event: MapPointerEvent): void
  /** Called after the shape has moved; `dx` and `dy` are the pixels since the last call. */
  move(event: MapPointerEvent, dx: number, dy: number): void
  release(event: MapPointerEvent): void
}

/** A touch hits a small target if it is within this many pixels of the target's center. */
const finger = 22
/** How many pixels around a touch are also searched for graphics. */
const beside = 14

/**
 * Lets the user drag graphics without moving the map. A drag lasts until release, even outside the map. It only changes
 * a shape's transform, never the geometry.
 */
export default class GraphicDragging {
  #handle: Handle
  #over: Grip | null = null
  #held: Grip | null = null
  #last: MapPointerEvent | null = null
  #isMoving = false

  constructor(
    private map: CorvaneMap,
    private gripAt: (event: MapPointerEvent) => Grip | null,
  ) {
    this.#handle = handles(
      map.on('mouse-move', (event) => this.#hover(event, gripAt(event))),
      map.on('mouse-out', (event) => this.#held || this.#hover(event, null)),
      map.on('mouse-down', (event) => this.#press(event)),
      map.on('mouse-drag', (event) => this.#held && this.#drag(event, this.#held)),
      map.on('mouse-up', (event) => this.#release(event)),
    )
  }

  /** Ends a drag in progress at the pointer's last position. */
  destroy(): void {
    this.#handle.remove()
    if (this.#last) this.#release(this.#last)
    if (this.#over) this.map.setMapCursor('default')
    this.#over = null
  }

  #hover(event: MapPointerEvent, grip: Grip | null): void {
    if (grip === this.#over) return
    const left = this.#over
    this.#over = grip
    left?.leave?.(event)
    grip?.enter?.(event)
    this.map.setMapCursor(grip?.cursor ?? (event.graphic?.getNode()?.style.cursor || 'default'))
  }

  #press(event: MapPointerEvent): void {
    const grip = this.gripAt(event)
    if (!grip || event.defaultPrevented) return
    event.preventDefault()
    this.#held = grip
    this.#last = event
    this.#isMoving = false
    grip.press(event)
  }

  #drag(event: MapPointerEvent, grip: Grip): void {
    if (!this.#isMoving) grip.startMove(event)
    this.#isMoving = true
    // `startMove` may have ended the drag.
    if (grip !== this.#held) return
    const [from, to] = [(this.#last ?? event).screenPoint, event.screenPoint]
    const [dx, dy] = [to.x - from.x, to.y - from.y]
    this.#last = event
    const { shape } = grip
    if (shape) {
      const now = asMatrix(shape.getTransform() ?? {})
      shape.setTransform({ ...now, dx: now.dx + dx, dy: now.dy + dy })
    }
    grip.move(event, dx, dy)
  }

  #release(event: MapPointerEvent): void {
    const grip = this.#held
    if (!grip) return
    this.#held = this.#last = null
    // Keep the map from reporting a click on what was dragged.
    event.preventDefault()
    grip.release(event)
  }
}

/** The thing nearest to the pointer within `reach` pixels, or within more for touch. */
export function nearest<T extends { place: Pixel | null }>(
  things: Iterable<T>,
  { mapPoint, pointerType }: MapPointerEvent,
  map: CorvaneMap,
  reach: number,
): T | null {
  const world = map.wrapAround180 ? worldWidth(map.spatialReference) : 0
  let least = (pointerType === 'touch' ? Math.max(finger, reach) : reach) * map.getResolution()
  let found: T | null = null
  for (const thing of things) {
    const { place } = thing
    if (!place) continue
    const dx = place.x - mapPoint.x
    const distance = Math.hypot(world ? dx - world * Math.round(dx / world) : dx, place.y - mapPoint.y)
    if (distance > least) continue
    least = distance
    found = thing
  }
  return found
}

/** A layer's graphics under the pointer, the topmost first. For touch, graphics close by follow. */
export function graphicsUnder(event: MapPointerEvent, layer: Layer | null): Graphic[] {
  if (!layer?.getMap()) return []
  const { x, y } = event.screenPoint
  const around = event.pointerType === 'touch' ? [0, 1, 2, 3, 4, 5, 6, 7] : []
  const offsets = around.map((turn) => [Math.cos((turn * Math.PI) / 4), Math.sin((turn * Math.PI) / 4)])
  const found = [[0, 0], ...offsets].flatMap(([dx, dy]) =>
    layer._graphicsAt(new ScreenPoint(x + beside * dx!, y + beside * dy!)),
  )
  return [...new Set(found)]
}
