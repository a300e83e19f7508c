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

/** What a pointer can take hold of, and is told what becomes of it. */
export interface Grip {
  /** Follows the pointer; none for a drag that does something else. */
  readonly shape: Movable | null
  /** The pointer's look over it. */
  readonly cursor: string
  enter?(event: MapPointerEvent): void
  leave?(event: MapPointerEvent): void
  press(event: MapPointerEvent): void
  /** Before the first move. */
  startMove(event: MapPointerEvent): void
  /** The shape has followed; `dx` and `dy` are pixels since the last time. */
  move(event: MapPointerEvent, dx: number, dy: number): void
  release(event: MapPointerEvent): void
}

/** Pixels from the middle of what a finger hits. */
const finger = 22
/** Pixels around a finger that count as if it were there. */
const beside = 14

/**
 * Lets the pointer drag what is drawn while the map stays. The drag lasts until release, also outside the map.
 * Only a shape's transform changes, never the geometry.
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

  /** Ends a drag where it is. */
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
    // Whoever heard of it may have ended the drag.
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
    // The map is not told of a click on what was taken hold of.
    event.preventDefault()
    grip.release(event)
  }
}

/** The nearest of small things to the pointer, as far as `reach` pixels; a finger reaches farther. */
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

/** What a pointer means of a layer, the topmost first; a finger is broader than a mouse. */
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
