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
const touchRadius = 22
/** How many pixels around a touch are also searched for graphics. */
const touchSearchRadius = 14

/**
 * Lets the user drag graphics without moving the map. A drag lasts until release, even outside the map. It only changes
 * a shape's transform, never the geometry.
 */
export default class GraphicDragger {
  #handle: Handle
  #hovered: Grip | null = null
  #dragged: Grip | null = null
  #lastEvent: MapPointerEvent | null = null
  #isMoving = false

  constructor(
    private map: CorvaneMap,
    private gripAt: (event: MapPointerEvent) => Grip | null,
  ) {
    this.#handle = handles(
      map.on('mouse-move', (event) => this.#hover(event, gripAt(event))),
      map.on('mouse-out', (event) => this.#dragged || this.#hover(event, null)),
      map.on('mouse-down', (event) => this.#press(event)),
      map.on('mouse-drag', (event) => this.#dragged && this.#drag(event, this.#dragged)),
      map.on('mouse-up', (event) => this.#release(event)),
    )
  }

  /** Ends a drag in progress at the pointer's last position. */
  destroy(): void {
    this.#handle.remove()
    if (this.#lastEvent) this.#release(this.#lastEvent)
    if (this.#hovered) this.map.setMapCursor('default')
    this.#hovered = null
  }

  #hover(event: MapPointerEvent, grip: Grip | null): void {
    if (grip === this.#hovered) return
    const previous = this.#hovered
    this.#hovered = grip
    previous?.leave?.(event)
    grip?.enter?.(event)
    this.map.setMapCursor(grip?.cursor ?? (event.graphic?.getNode()?.style.cursor || 'default'))
  }

  #press(event: MapPointerEvent): void {
    const grip = this.gripAt(event)
    if (!grip || event.defaultPrevented) return
    event.preventDefault()
    this.#dragged = grip
    this.#lastEvent = event
    this.#isMoving = false
    grip.press(event)
  }

  #drag(event: MapPointerEvent, grip: Grip): void {
    if (!this.#isMoving) grip.startMove(event)
    this.#isMoving = true
    // `startMove` may have ended the drag.
    if (grip !== this.#dragged) return
    const [from, to] = [(this.#lastEvent ?? event).screenPoint, event.screenPoint]
    const [dx, dy] = [to.x - from.x, to.y - from.y]
    this.#lastEvent = event
    const { shape } = grip
    if (shape) {
      const transform = asMatrix(shape.getTransform() ?? {})
      shape.setTransform({ ...transform, dx: transform.dx + dx, dy: transform.dy + dy })
    }
    grip.move(event, dx, dy)
  }

  #release(event: MapPointerEvent): void {
    const grip = this.#dragged
    if (!grip) return
    this.#dragged = this.#lastEvent = null
    // Keep the map from reporting a click on what was dragged.
    event.preventDefault()
    grip.release(event)
  }
}

/** The target nearest to the pointer within `maxDistance` pixels, or within more for touch. */
export function findNearest<T extends { hitPoint: Pixel | null }>(
  targets: Iterable<T>,
  { mapPoint, pointerType }: MapPointerEvent,
  map: CorvaneMap,
  maxDistance: number,
): T | null {
  const world = map.wrapAround180 ? worldWidth(map.spatialReference) : 0
  let minDistance =
    (pointerType === 'touch' ? Math.max(touchRadius, maxDistance) : maxDistance) * map.getResolution()
  let best: T | null = null
  for (const target of targets) {
    const { hitPoint } = target
    if (!hitPoint) continue
    const dx = hitPoint.x - mapPoint.x
    const distance = Math.hypot(world ? dx - world * Math.round(dx / world) : dx, hitPoint.y - mapPoint.y)
    if (distance > minDistance) continue
    minDistance = distance
    best = target
  }
  return best
}

/** A layer's graphics under the pointer, the topmost first. For touch, graphics close by follow. */
export function graphicsUnder(event: MapPointerEvent, layer: Layer | null): Graphic[] {
  if (!layer?.getMap()) return []
  const { x, y } = event.screenPoint
  const directions = event.pointerType === 'touch' ? [0, 1, 2, 3, 4, 5, 6, 7] : []
  const offsets = directions.map((direction) => [
    Math.cos((direction * Math.PI) / 4),
    Math.sin((direction * Math.PI) / 4),
  ])
  const graphics = [[0, 0], ...offsets].flatMap(([dx, dy]) =>
    layer._graphicsAt(new ScreenPoint(x + touchSearchRadius * dx!, y + touchSearchRadius * dy!)),
  )
  return [...new Set(graphics)]
}
