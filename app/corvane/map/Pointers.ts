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
export interface Tools {
  /** The location at a pixel, even while the map is moving. */
  placeAt(pixel: ScreenPoint): Point
  graphicAt(pixel: ScreenPoint): Graphic | undefined
  zoomToBox(box: DOMRectReadOnly, out: boolean): void
}

/** Pixels that the pointer has to move before a press becomes a drag. */
const dragDistance = { mouse: 3, pen: 5, touch: 8 } as Record<string, number>
/** Two clicks within this time and distance are a double click. */
const doubleClick = { milliseconds: 300, pixels: 12 }
/**
 * Milliseconds up to the end of the second click. Operating systems accept slower double clicks than the map, which
 * can't hold back every single click for that long.
 */
const slowDoubleClick = 600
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
  at: ScreenPoint
}

interface Press {
  pointerId: number
  at: ScreenPoint
  /** What happens if the press becomes a drag. With "caller", the map leaves it to its listeners. */
  leads: 'pan' | 'box' | 'caller'
  dragging: boolean
}

/** Converts the browser's pointer events to map events, and moves the map as far as its switches allow. */
export default class Pointers {
  /** Reports each click at once, without waiting to see whether it is the first of a double click. */
  immediateClick = false

  #handles: Handle
  #down = new Map<number, ScreenPoint>()
  #press: Press | null = null
  #pinch: { distance: number; middle: ScreenPoint; now: ScreenPoint } | null = null
  #box: RubberBand | null = null
  #lastClick: Click | null = null
  /** The last click that ended a drawing as the second of a slow double click. */
  #slowEnd: Click | null = null
  /**
   * The last press outside the map or on an overlay. In window coordinates, because closing a panel may move the map.
   */
  #elsewhere: Click | null = null
  /** The last click, held back until it is clear that no second one follows. */
  #held: { record: MapPointerEvent; timer: number } | null = null
  /** Overlays that pass their clicks on to the map. */
  #covers = new WeakSet<EventTarget>()
  #trail: { time: number; at: ScreenPoint }[] = []
  /** The current turn of the wheel: the `unit` that its steps are multiples of, and the pixels and levels so far. */
  #wheel = { time: 0, value: 0, isPinch: false, unit: 0, pixels: 0, levels: 0 }

  constructor(
    private surface: HTMLElement,
    private map: NavigableMap,
    private navigator: Navigator,
    private tools: Tools,
  ) {
    const on = (type: string, listener: (event: PointerEvent) => void) =>
      listen(surface, type, (event) => listener(event as PointerEvent))
    this.#handles = handles(
      on('pointerdown', (event) => this.#onDown(event)),
      on('pointermove', (event) => this.#onMove(event)),
      on('pointerup', (event) => this.#onUp(event)),
      on('pointercancel', (event) => this.#onCancel(event)),
      on('pointerenter', (event) => map.onMouseOver(this.#record(event))),
      on('pointerleave', (event) => map.onMouseOut(this.#record(event))),
      listen(surface, 'wheel', (event) => this.#onWheel(event), { passive: false }),
      // Report a click that is held back before the user's next action, which may switch to another tool.
      ...(['pointerdown', 'click', 'keydown'] as const).map((type) =>
        listen(document, type, (event) => this.#onElsewhere(event), { capture: true }),
      ),
    )
  }

  destroy(): void {
    this.#dropClick()
    this.#box?.destroy()
    this.#handles.remove()
  }

  #onElsewhere(event: Event & { key?: string }): void {
    const { type, target, key } = event
    const isOnMap = this.surface.contains(target as Node) || this.#covers.has(target!)
    if (type === 'keydown' ? modifiers.includes(key!) : isOnMap) return
    if (type === 'pointerdown') this.#elsewhere = inWindow(event as PointerEvent)
    this.#lastClick = null
    this.#deliverClick()
  }

  /** Handles a click on an overlay like one on the map. */
  clicked(event: PointerEvent): void {
    if (event.target) this.#covers.add(event.target)
    if (this.#isRest(event)) return
    const record = this.#record(event)
    // Snapping finds its point on "mouse-up", which has to come before the click.
    this.map.onMouseUp(record)
    this.#clicked(record, inWindow(event))
  }

  /**
   * Whether to ignore the second half of a double click. Right after a click that set a corner, the first half has
   * already ended the drawing.
   */
  #isRest(event: PointerEvent): boolean {
    return isDouble(this.#slowEnd, inWindow(event), slowDoubleClick)
  }

  #onDown(event: PointerEvent): void {
    const { map, surface } = this
    if ((event.pointerType === 'mouse' && event.button !== 0) || this.#isRest(event)) return
    // Capture the pointer, so that a drag can continue outside the map.
    surface.setPointerCapture(event.pointerId)
    const at = this.#pixel(event)
    this.#down.set(event.pointerId, at)
    if (this.#down.size === 2) this.#startPinch(event)
    if (this.#down.size > 1) return
    this.#trail = []
    const record = this.#record(event)
    map.onMouseDown(record)
    const leads = record.defaultPrevented
      ? 'caller'
      : map.isRubberBandZoom && event.shiftKey
        ? 'box'
        : map.isPan
          ? 'pan'
          : 'caller'
    this.#press = { pointerId: event.pointerId, at, leads, dragging: false }
  }

  #onMove(event: PointerEvent): void {
    const at = this.#pixel(event)
    if (this.#down.has(event.pointerId)) this.#down.set(event.pointerId, at)
    const press = this.#press
    if (this.#pinch) this.#followPinch()
    else if (!press && !this.#down.has(event.pointerId)) this.map.onMouseMove(this.#record(event))
    if (press?.pointerId !== event.pointerId) return
    const offset = { x: at.x - press.at.x, y: at.y - press.at.y }
    if (!press.dragging) {
      if (Math.hypot(offset.x, offset.y) < (dragDistance[event.pointerType] ?? 3)) return
      this.#startDrag(press, event)
    }
    if (press.leads === 'pan') {
      this.#trail.push({ time: event.timeStamp, at })
      this.navigator.drag(offset)
    } else if (press.leads === 'box') this.#box?.stretch(at)
    const record = this.#record(event)
    this.map.onMouseDrag(record)
    if (event.pointerType === 'touch') this.map.onSwipeMove(record)
  }

  #startDrag(press: Press, event: PointerEvent): void {
    press.dragging = true
    const record = this.#record(event, press.at)
    this.map.onMouseDragStart(record)
    if (event.pointerType === 'touch') this.map.onSwipeStart(record)
    if (record.defaultPrevented) press.leads = 'caller'
    if (press.leads === 'pan') this.navigator.hold('pan', press.at)
    else if (press.leads === 'box') this.#box = new RubberBand(this.surface, press.at)
  }

  #onUp(event: PointerEvent): void {
    if (!this.#down.delete(event.pointerId)) return
    if (this.#pinch) {
      this.navigator.release(this.#pinch.now, null, 200)
      this.#pinch = null
      // The finger that is still down doesn't start a drag.
      return
    }
    const press = this.#press
    if (press?.pointerId !== event.pointerId) return
    this.#press = null
    const record = this.#record(event)
    this.map.onMouseUp(record)
    if (!press.dragging) {
      const click = inWindow(event)
      // After a double click on a button that closes its panel, the second click hits the map but isn't meant for it.
      if (!isDouble(this.#elsewhere, click, slowDoubleClick)) this.#clicked(record, click)
      return
    }
    this.map.onMouseDragEnd(record)
    if (event.pointerType === 'touch') this.map.onSwipeEnd(record)
    if (press.leads === 'pan') {
      const glide = glideOf(this.#trail, event.timeStamp)
      this.navigator.release(record.screenPoint, glide, glide ? 400 : 0)
    } else this.#endBox(event.ctrlKey || event.metaKey)
  }

  #onCancel(event: PointerEvent): void {
    const [press, at] = [this.#press, this.#down.get(event.pointerId)]
    this.#down.delete(event.pointerId)
    this.#press = null
    this.#pinch = null
    this.#box?.destroy()
    this.#box = null
    this.navigator.rest()
    if (!press) return
    // Tell listeners that the drag has ended, at the pointer's last position.
    const record = this.#record(event, at)
    this.map.onMouseUp(record)
    if (press.dragging) this.map.onMouseDragEnd(record)
  }

  #endBox(out: boolean): void {
    const box = this.#box?.destroy()
    this.#box = null
    if (box && box.width > 2 && box.height > 2) this.tools.zoomToBox(box, out)
  }

  #clicked(record: MapPointerEvent, click: Click): void {
    const last = this.#lastClick
    const isQuick = isDouble(last, click)
    // While drawing, slower double clicks count, too: no click is held back for them, and corners are farther apart.
    const near = dragDistance[record.pointerType] ?? 3
    const isSlow = !isQuick && this.immediateClick && isDouble(last, click, slowDoubleClick, near)
    if (isSlow) this.#slowEnd = click
    const isSecond = isQuick || isSlow
    this.#lastClick = isSecond ? null : click
    // Run the hit test now: the graphic may be gone by the time the click is reported.
    void record.graphic
    if (isSecond) this.#dropClick()
    else this.#deliverClick()
    if (this.immediateClick) this.#click(record)
    else if (!isSecond) {
      const timer = window.setTimeout(() => this.#deliverClick(), doubleClick.milliseconds)
      this.#held = { record, timer }
    }
    if (isSecond) this.#doubleClicked(record)
  }

  #dropClick(): MapPointerEvent | undefined {
    const held = this.#held
    this.#held = null
    clearTimeout(held?.timer)
    return held?.record
  }

  #deliverClick(): void {
    const record = this.#dropClick()
    if (record) this.#click(record)
  }

  #doubleClicked(record: MapPointerEvent): void {
    this.map.onDblClick(record)
    if (this.map.isDoubleClickZoom && !record.defaultPrevented)
      void this.map.zoomBy(record.shiftKey ? -1 : 1, record.screenPoint)
  }

  #click(record: MapPointerEvent): void {
    // A "mouse-up" listener has claimed this click.
    if (record.defaultPrevented) return
    this.map.onClick(record)
    if (this.map.isClickRecenter && !record.defaultPrevented) void this.map.centerAt(record.mapPoint)
  }

  #startPinch(event: PointerEvent): void {
    const press = this.#press
    const isTaken = press?.leads === 'caller'
    if (!this.map.isPinchZoom || (isTaken && press.dragging)) return
    // Tell the tool that follows the first finger to stop.
    if (isTaken) this.map.onMouseUp(Object.assign(this.#record(event, press.at), { type: 'pointercancel' }))
    const [a, b] = [...this.#down.values()] as [ScreenPoint, ScreenPoint]
    this.#press = null
    this.#box?.destroy()
    this.#box = null
    const middle = middleOf(a, b)
    this.#pinch = { distance: apart(a, b), middle, now: middle }
    this.navigator.hold('zoom', middle)
  }

  #followPinch(): void {
    const [a, b] = [...this.#down.values()]
    const pinch = this.#pinch
    if (!a || !b || !pinch) return
    const middle = (pinch.now = middleOf(a, b))
    const { x, y } = pinch.middle
    this.navigator.pinch(apart(a, b) / pinch.distance, { x: middle.x - x, y: middle.y - y })
  }

  #onWheel(event: WheelEvent): void {
    // Firefox reports lines only if `deltaMode` is read before `deltaY`.
    const pixels = [1, 40, 400][event.deltaMode]! * event.deltaY
    const value = -Math.sign(pixels)
    if (!value) return
    this.map.onMouseWheel(Object.assign(this.#record(event), { value }))
    if (!this.map.isScrollWheelZoom) return
    event.preventDefault()
    const wheel = this.#wheel
    const size = Math.abs(pixels)
    const { timeStamp: time, ctrlKey: isPinch } = event
    const isNew = time - wheel.time > (isMacNotch(size) ? 50 : 300) || isPinch !== wheel.isPinch
    if (isNew || value !== wheel.value) wheel.pixels = wheel.levels = 0
    const unit = commonPart(isNew ? size : wheel.unit, size)
    Object.assign(wheel, { time, value, isPinch, unit })
    wheel.pixels += size
    const { first, each } = levelsOf(unit, isPinch)
    if (wheel.pixels < first + wheel.levels * each) return
    wheel.levels++
    // A fast wheel reports several notches in one event. Zooming by more than one level for it would be disorienting.
    void this.map.zoomBy(value, this.#pixel(event))
  }

  #pixel(event: MouseEvent): ScreenPoint {
    const box = this.surface.getBoundingClientRect()
    return new ScreenPoint(event.clientX - box.left, event.clientY - box.top)
  }

  /** Converts a browser event into a map event. */
  recordOf(event: PointerEvent | WheelEvent): MapPointerEvent {
    return this.#record(event)
  }

  #record(event: PointerEvent | WheelEvent, at = this.#pixel(event)): MapPointerEvent {
    const { tools } = this
    const { type, clientX, clientY, pageX, pageY, shiftKey, ctrlKey, altKey, metaKey } = event
    const { button, buttons, target } = event
    let prevented = false
    let found: { graphic: Graphic | undefined } | null = null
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
      mapPoint: tools.placeAt(at),
      screenPoint: at,
      // The hit test runs only on demand, because a pointer moves a hundred times a second.
      get graphic() {
        found ??= { graphic: tools.graphicAt(at) }
        return found.graphic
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

function inWindow({ timeStamp: time, clientX, clientY }: PointerEvent): Click {
  return { time, at: new ScreenPoint(clientX, clientY) }
}

function isDouble(
  first: Click | null,
  second: Click,
  within = doubleClick.milliseconds,
  pixels = doubleClick.pixels,
): boolean {
  return !!first && second.time - first.time < within && apart(first.at, second.at) < pixels
}

function apart(a: ScreenPoint, b: ScreenPoint): number {
  return Math.max(1, Math.hypot(a.x - b.x, a.y - b.y))
}

function middleOf(a: ScreenPoint, b: ScreenPoint): ScreenPoint {
  return new ScreenPoint((a.x + b.x) / 2, (a.y + b.y) / 2)
}

/** How many pixels the wheel has to turn for the first level, and for each further one. */
function levelsOf(unit: number, isPinch: boolean): { first: number; each: number } {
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
function commonPart(a: number, b: number): number {
  return b < 0.1 ? a : commonPart(b, a % b)
}

/** How far the map glides on after a fast drag; null after a slow one. */
function glideOf(trail: { time: number; at: ScreenPoint }[], now: number): Delta | null {
  const recent = trail.filter(({ time }) => now - time < 60)
  const [first, last] = [recent[0], recent.at(-1)]
  if (!first || !last || last.time - first.time < 10) return null
  const time = last.time - first.time
  const speed = { x: (last.at.x - first.at.x) / time, y: (last.at.y - first.at.y) / time }
  return Math.hypot(speed.x, speed.y) > 0.5 ? { x: speed.x * 130, y: speed.y * 130 } : null
}
