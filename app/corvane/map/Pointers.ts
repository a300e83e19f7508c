import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import type Point from '../geometry/Point'
import ScreenPoint from '../geometry/ScreenPoint'
import type Graphic from '../graphic'
import type { Delta, MapPointerEvent } from './events'
import type NavigableMap from './NavigableMap'
import type Navigator from './Navigator'
import RubberBand from './RubberBand'

/** What the pointers need from their map besides its hooks and switches. */
export interface PointerHost {
  /** The location at a pixel, even while the map is moving. */
  pointAt(pixel: ScreenPoint): Point
  graphicAt(pixel: ScreenPoint): Graphic | undefined
  zoomToBox(box: DOMRectReadOnly, zoomOut: boolean): void
}

/** Pixels that the pointer has to move before a press becomes a drag. */
const dragThresholds = { mouse: 3, pen: 5, touch: 8 } as Record<string, number>
/** Two clicks within this time and distance are a double click. */
const doubleClick = { milliseconds: 300, pixels: 12 }
/**
 * Milliseconds up to the end of the second click. Operating systems accept slower double clicks than the map, which
 * can't hold back every single click for that long.
 */
const slowDoubleClickTime = 600
/** Keys that modify a click. Any other key ends the wait for a second one. */
const modifiers = ['Shift', 'Control', 'Alt', 'Meta']
/** The pixels that a Mac reports for a slow notch of a wheel. Fast notches are multiples of this. */
const macNotch = 4 + 1 / 4096
/**
 * Browsers report a pinch on a trackpad as wheel events with Ctrl. Doubling the distance between the fingers adds up to
 * about this many pixels.
 */
const pinchNotch = 65

interface Click {
  /** The time of the browser event, because a busy page may receive it late. */
  time: number
  point: ScreenPoint
}

interface Press {
  pointerId: number
  point: ScreenPoint
  /** What happens if the press becomes a drag. With "caller", the map leaves it to its listeners. */
  dragAction: 'pan' | 'box' | 'caller'
  dragging: boolean
}

/** Converts the browser's pointer events to map events, and moves the map as far as its switches allow. */
export default class Pointers {
  /** Reports each click at once, without waiting to see whether it is the first of a double click. */
  immediateClick = false

  #handles: Handle
  #activePointers = new Map<number, ScreenPoint>()
  #press: Press | null = null
  #pinch: { distance: number; center: ScreenPoint; currentCenter: ScreenPoint } | null = null
  #rubberBand: RubberBand | null = null
  #lastClick: Click | null = null
  /** The last click that ended a drawing as the second of a slow double click. */
  #slowSecondClick: Click | null = null
  /**
   * The last press outside the map or on an overlay. In window coordinates, because closing a panel may move the map.
   */
  #lastOutsidePress: Click | null = null
  /** The last click, held back until it is clear that no second one follows. */
  #pendingClick: { mapEvent: MapPointerEvent; timer: number } | null = null
  /** Overlays that pass their clicks on to the map. */
  #overlays = new WeakSet<EventTarget>()
  #trail: { time: number; point: ScreenPoint }[] = []
  /** The current turn of the wheel: the `unit` that its steps are multiples of, and the pixels and levels so far. */
  #wheel = { time: 0, value: 0, isPinch: false, unit: 0, pixels: 0, levels: 0 }

  constructor(
    private surface: HTMLElement,
    private map: NavigableMap,
    private navigator: Navigator,
    private host: PointerHost,
  ) {
    const on = (type: string, listener: (event: PointerEvent) => void) =>
      listen(surface, type, (event) => listener(event as PointerEvent))
    this.#handles = handles(
      on('pointerdown', (event) => this.#onDown(event)),
      on('pointermove', (event) => this.#onMove(event)),
      on('pointerup', (event) => this.#onUp(event)),
      on('pointercancel', (event) => this.#onCancel(event)),
      on('pointerenter', (event) => map.onMouseOver(this.#toMapEvent(event))),
      on('pointerleave', (event) => map.onMouseOut(this.#toMapEvent(event))),
      listen(surface, 'wheel', (event) => this.#onWheel(event), { passive: false }),
      // Report a click that is held back before the user's next action, which may switch to another tool.
      ...(['pointerdown', 'click', 'keydown'] as const).map((type) =>
        listen(document, type, (event) => this.#onDocumentEvent(event), { capture: true }),
      ),
    )
  }

  destroy(): void {
    this.#clearPendingClick()
    this.#rubberBand?.destroy()
    this.#handles.remove()
  }

  #onDocumentEvent(event: Event & { key?: string }): void {
    const { type, target, key } = event
    const isOnMap = this.surface.contains(target as Node) || this.#overlays.has(target!)
    if (type === 'keydown' ? modifiers.includes(key!) : isOnMap) return
    if (type === 'pointerdown') this.#lastOutsidePress = toClick(event as PointerEvent)
    this.#lastClick = null
    this.#reportPendingClick()
  }

  /** Handles a click on an overlay like one on the map. */
  handleOverlayClick(event: PointerEvent): void {
    if (event.target) this.#overlays.add(event.target)
    if (this.#shouldIgnore(event)) return
    const mapEvent = this.#toMapEvent(event)
    // Snapping finds its point on "mouse-up", which has to come before the click.
    this.map.onMouseUp(mapEvent)
    this.#handleClick(mapEvent, toClick(event))
  }

  /**
   * Whether to ignore the second half of a double click. Right after a click that set a corner, the first half has
   * already ended the drawing.
   */
  #shouldIgnore(event: PointerEvent): boolean {
    return isDoubleClick(this.#slowSecondClick, toClick(event), slowDoubleClickTime)
  }

  #onDown(event: PointerEvent): void {
    const { map, surface } = this
    if ((event.pointerType === 'mouse' && event.button !== 0) || this.#shouldIgnore(event)) return
    // Capture the pointer, so that a drag can continue outside the map.
    surface.setPointerCapture(event.pointerId)
    const point = this.#toPixel(event)
    this.#activePointers.set(event.pointerId, point)
    if (this.#activePointers.size === 2) this.#startPinch(event)
    if (this.#activePointers.size > 1) return
    this.#trail = []
    const mapEvent = this.#toMapEvent(event)
    map.onMouseDown(mapEvent)
    const dragAction = mapEvent.defaultPrevented
      ? 'caller'
      : map.isRubberBandZoom && event.shiftKey
        ? 'box'
        : map.isPan
          ? 'pan'
          : 'caller'
    this.#press = { pointerId: event.pointerId, point, dragAction, dragging: false }
  }

  #onMove(event: PointerEvent): void {
    const point = this.#toPixel(event)
    if (this.#activePointers.has(event.pointerId)) this.#activePointers.set(event.pointerId, point)
    const press = this.#press
    if (this.#pinch) this.#followPinch()
    else if (!press && !this.#activePointers.has(event.pointerId))
      this.map.onMouseMove(this.#toMapEvent(event))
    if (press?.pointerId !== event.pointerId) return
    const offset = { x: point.x - press.point.x, y: point.y - press.point.y }
    if (!press.dragging) {
      if (Math.hypot(offset.x, offset.y) < (dragThresholds[event.pointerType] ?? 3)) return
      this.#startDrag(press, event)
    }
    if (press.dragAction === 'pan') {
      this.#trail.push({ time: event.timeStamp, point })
      this.navigator.drag(offset)
    } else if (press.dragAction === 'box') this.#rubberBand?.stretch(point)
    const mapEvent = this.#toMapEvent(event)
    this.map.onMouseDrag(mapEvent)
    if (event.pointerType === 'touch') this.map.onSwipeMove(mapEvent)
  }

  #startDrag(press: Press, event: PointerEvent): void {
    press.dragging = true
    const mapEvent = this.#toMapEvent(event, press.point)
    this.map.onMouseDragStart(mapEvent)
    if (event.pointerType === 'touch') this.map.onSwipeStart(mapEvent)
    if (mapEvent.defaultPrevented) press.dragAction = 'caller'
    if (press.dragAction === 'pan') this.navigator.startGesture('pan', press.point)
    else if (press.dragAction === 'box') this.#rubberBand = new RubberBand(this.surface, press.point)
  }

  #onUp(event: PointerEvent): void {
    if (!this.#activePointers.delete(event.pointerId)) return
    if (this.#pinch) {
      this.navigator.release(this.#pinch.currentCenter, null, 200)
      this.#pinch = null
      // The finger that is still down doesn't start a drag.
      return
    }
    const press = this.#press
    if (press?.pointerId !== event.pointerId) return
    this.#press = null
    const mapEvent = this.#toMapEvent(event)
    this.map.onMouseUp(mapEvent)
    if (!press.dragging) {
      const click = toClick(event)
      // After a double click on a button that closes its panel, the second click hits the map but isn't meant for it.
      if (!isDoubleClick(this.#lastOutsidePress, click, slowDoubleClickTime))
        this.#handleClick(mapEvent, click)
      return
    }
    this.map.onMouseDragEnd(mapEvent)
    if (event.pointerType === 'touch') this.map.onSwipeEnd(mapEvent)
    if (press.dragAction === 'pan') {
      const glide = glideOf(this.#trail, event.timeStamp)
      this.navigator.release(mapEvent.screenPoint, glide, glide ? 400 : 0)
    } else this.#endRubberBand(event.ctrlKey || event.metaKey)
  }

  #onCancel(event: PointerEvent): void {
    const [press, point] = [this.#press, this.#activePointers.get(event.pointerId)]
    this.#activePointers.delete(event.pointerId)
    this.#press = null
    this.#pinch = null
    this.#rubberBand?.destroy()
    this.#rubberBand = null
    this.navigator.stop()
    if (!press) return
    // Tell listeners that the drag has ended, at the pointer's last position.
    const mapEvent = this.#toMapEvent(event, point)
    this.map.onMouseUp(mapEvent)
    if (press.dragging) this.map.onMouseDragEnd(mapEvent)
  }

  #endRubberBand(zoomOut: boolean): void {
    const box = this.#rubberBand?.destroy()
    this.#rubberBand = null
    if (box && box.width > 2 && box.height > 2) this.host.zoomToBox(box, zoomOut)
  }

  #handleClick(mapEvent: MapPointerEvent, click: Click): void {
    const last = this.#lastClick
    const isQuick = isDoubleClick(last, click)
    // While drawing, slower double clicks count, too: no click is held back for them, and corners are farther apart.
    const maxDistance = dragThresholds[mapEvent.pointerType] ?? 3
    const isSlow =
      !isQuick && this.immediateClick && isDoubleClick(last, click, slowDoubleClickTime, maxDistance)
    if (isSlow) this.#slowSecondClick = click
    const isSecond = isQuick || isSlow
    this.#lastClick = isSecond ? null : click
    // Run the hit test now: the graphic may be gone by the time the click is reported.
    void mapEvent.graphic
    if (isSecond) this.#clearPendingClick()
    else this.#reportPendingClick()
    if (this.immediateClick) this.#fireClick(mapEvent)
    else if (!isSecond) {
      const timer = window.setTimeout(() => this.#reportPendingClick(), doubleClick.milliseconds)
      this.#pendingClick = { mapEvent, timer }
    }
    if (isSecond) this.#handleDoubleClick(mapEvent)
  }

  #clearPendingClick(): MapPointerEvent | undefined {
    const pending = this.#pendingClick
    this.#pendingClick = null
    clearTimeout(pending?.timer)
    return pending?.mapEvent
  }

  #reportPendingClick(): void {
    const mapEvent = this.#clearPendingClick()
    if (mapEvent) this.#fireClick(mapEvent)
  }

  #handleDoubleClick(mapEvent: MapPointerEvent): void {
    this.map.onDblClick(mapEvent)
    if (this.map.isDoubleClickZoom && !mapEvent.defaultPrevented)
      void this.map.zoomBy(mapEvent.shiftKey ? -1 : 1, mapEvent.screenPoint)
  }

  #fireClick(mapEvent: MapPointerEvent): void {
    // A "mouse-up" listener has claimed this click.
    if (mapEvent.defaultPrevented) return
    this.map.onClick(mapEvent)
    if (this.map.isClickRecenter && !mapEvent.defaultPrevented) void this.map.centerAt(mapEvent.mapPoint)
  }

  #startPinch(event: PointerEvent): void {
    const press = this.#press
    const isUsedByTool = press?.dragAction === 'caller'
    if (!this.map.isPinchZoom || (isUsedByTool && press.dragging)) return
    // Tell the tool that follows the first finger to stop.
    if (isUsedByTool)
      this.map.onMouseUp(Object.assign(this.#toMapEvent(event, press.point), { type: 'pointercancel' }))
    const [a, b] = [...this.#activePointers.values()] as [ScreenPoint, ScreenPoint]
    this.#press = null
    this.#rubberBand?.destroy()
    this.#rubberBand = null
    const center = midpoint(a, b)
    this.#pinch = { distance: distanceBetween(a, b), center, currentCenter: center }
    this.navigator.startGesture('zoom', center)
  }

  #followPinch(): void {
    const [a, b] = [...this.#activePointers.values()]
    const pinch = this.#pinch
    if (!a || !b || !pinch) return
    const center = (pinch.currentCenter = midpoint(a, b))
    const { x, y } = pinch.center
    this.navigator.pinch(distanceBetween(a, b) / pinch.distance, { x: center.x - x, y: center.y - y })
  }

  #onWheel(event: WheelEvent): void {
    // Firefox reports lines only if `deltaMode` is read before `deltaY`.
    const pixels = [1, 40, 400][event.deltaMode]! * event.deltaY
    const value = -Math.sign(pixels)
    if (!value) return
    this.map.onMouseWheel(Object.assign(this.#toMapEvent(event), { value }))
    if (!this.map.isScrollWheelZoom) return
    event.preventDefault()
    const wheel = this.#wheel
    const size = Math.abs(pixels)
    const { timeStamp: time, ctrlKey: isPinch } = event
    const isNew = time - wheel.time > (isMacNotch(size) ? 50 : 300) || isPinch !== wheel.isPinch
    if (isNew || value !== wheel.value) wheel.pixels = wheel.levels = 0
    const unit = approximateGcd(isNew ? size : wheel.unit, size)
    Object.assign(wheel, { time, value, isPinch, unit })
    wheel.pixels += size
    const { first, each } = getZoomThresholds(unit, isPinch)
    if (wheel.pixels < first + wheel.levels * each) return
    wheel.levels++
    // A fast wheel reports several notches in one event. Zooming by more than one level for it would be disorienting.
    void this.map.zoomBy(value, this.#toPixel(event))
  }

  #toPixel(event: MouseEvent): ScreenPoint {
    const box = this.surface.getBoundingClientRect()
    return new ScreenPoint(event.clientX - box.left, event.clientY - box.top)
  }

  toMapEvent(event: PointerEvent | WheelEvent): MapPointerEvent {
    return this.#toMapEvent(event)
  }

  #toMapEvent(event: PointerEvent | WheelEvent, point = this.#toPixel(event)): MapPointerEvent {
    const { host } = this
    const { type, clientX, clientY, pageX, pageY, shiftKey, ctrlKey, altKey, metaKey } = event
    const { button, buttons, target } = event
    let prevented = false
    let hit: { graphic: Graphic | undefined } | null = null
    return {
      type,
      clientX,
      clientY,
      pageX,
      pageY,
      shiftKey,
      ctrlKey,
      altKey,
      metaKey,
      button,
      buttons,
      target,
      pointerType: 'pointerType' in event ? event.pointerType : 'mouse',
      mapPoint: host.pointAt(point),
      screenPoint: point,
      // The hit test runs only on demand, because a pointer moves a hundred times a second.
      get graphic() {
        hit ??= { graphic: host.graphicAt(point) }
        return hit.graphic
      },
      get defaultPrevented() {
        return prevented
      },
      preventDefault() {
        prevented = true
        // A press must still take the focus from an input field, which fires "change" then.
        if (event.type !== 'pointerdown') event.preventDefault()
      },
      stopPropagation: () => event.stopPropagation(),
    }
  }
}

function toClick({ timeStamp: time, clientX, clientY }: PointerEvent): Click {
  return { time, point: new ScreenPoint(clientX, clientY) }
}

function isDoubleClick(
  first: Click | null,
  second: Click,
  maxDelay = doubleClick.milliseconds,
  maxDistance = doubleClick.pixels,
): boolean {
  return (
    !!first && second.time - first.time < maxDelay && distanceBetween(first.point, second.point) < maxDistance
  )
}

function distanceBetween(a: ScreenPoint, b: ScreenPoint): number {
  return Math.max(1, Math.hypot(a.x - b.x, a.y - b.y))
}

function midpoint(a: ScreenPoint, b: ScreenPoint): ScreenPoint {
  return new ScreenPoint((a.x + b.x) / 2, (a.y + b.y) / 2)
}

/** How many pixels the wheel has to turn for the first level, and for each further one. */
function getZoomThresholds(unit: number, isPinch: boolean): { first: number; each: number } {
  if (isPinch) return { first: pinchNotch, each: pinchNotch }
  if (isMacNotch(unit)) return { first: 0, each: 300 }
  // Large steps are whole notches, or several that a busy page received as one. Zooming the page makes them smaller.
  if (unit > Math.min(32, 99 / devicePixelRatio)) return { first: 0, each: 0 }
  // A smooth wheel reports a notch in equal parts. A swipe on a trackpad makes steps of all sizes, and its inertia goes
  // on long after the fingers are lifted.
  return { first: 50, each: unit < 4 ? 300 : 110 }
}

/** Chrome divides a step by the page's zoom. */
function isMacNotch(size: number): boolean {
  return Math.fround(size * devicePixelRatio) % macNotch === 0
}

/** The greatest common divisor, allowing for rounding by the browser. */
function approximateGcd(a: number, b: number): number {
  return b < 0.1 ? a : approximateGcd(b, a % b)
}

/** How far the map glides on after a fast drag; null after a slow one. */
function glideOf(trail: { time: number; point: ScreenPoint }[], now: number): Delta | null {
  const recent = trail.filter(({ time }) => now - time < 60)
  const [first, last] = [recent[0], recent.at(-1)]
  if (!first || !last || last.time - first.time < 10) return null
  const time = last.time - first.time
  const speed = { x: (last.point.x - first.point.x) / time, y: (last.point.y - first.point.y) / time }
  return Math.hypot(speed.x, speed.y) > 0.5 ? { x: speed.x * 130, y: speed.y * 130 } : null
}
