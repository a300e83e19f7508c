import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'

/** A pointer event with details of the gesture that it belongs to. */
export type TouchGesture = PointerEvent & {
  /** The page coordinates where the finger went down. */
  downX?: number
  downY?: number
  /** How far the finger has moved from there, in pixels. */
  curX?: number
  curY?: number
  swipeDirection?: 'left' | 'right'
}

export interface TouchEvents {
  'touch-start': TouchGesture
  'touch-move': TouchGesture
  'touch-end': TouchGesture
  click: MouseEvent
}

/** Pixels that a finger has to go sideways for a swipe. */
const swipeThreshold = 20
/** Pixels that a finger may move during a tap. */
const tapTolerance = 5

/** Reports drags, swipes, and taps on an element. A click that ends a drag isn't a tap. */
export default class _TouchBase extends Evented<TouchEvents> {
  readonly declaredClass = 'corvane.controls._TouchBase'
  onTouchStart = this.hook<[event: TouchGesture]>('touch-start')
  onTouchMove = this.hook<[event: TouchGesture]>('touch-move')
  onTouchEnd = this.hook<[event: TouchGesture]>('touch-end')
  onclick = this.hook<[event: MouseEvent]>('click')

  #element: HTMLElement
  #moved = false
  #down: { x: number; y: number; clientX: number; clientY: number; pointer: number } | null = null
  #current = { curX: 0, curY: 0 }
  #gestureListeners: Handle
  #clickListener: Handle

  constructor(node: HTMLElement | string) {
    super()
    this.#element = typeof node === 'string' ? document.getElementById(node)! : node
    const element = this.#element
    this.setPreventDefault(true)
    this.#gestureListeners = handles(
      listen(element, 'pointerdown', (event) => this.#start(event)),
      listen(element, 'pointermove', (event) => this.#move(event)),
      listen(element, 'pointerup', (event) => this.#end(event)),
      listen(element, 'pointercancel', (event) => this.#end(event)),
      // The browser's own dragging of links and images would end the gesture.
      listen(element, 'dragstart', (event) => event.preventDefault()),
    )
    // Handle the click before anything inside the element does.
    this.#clickListener = listen(element, 'click', (event) => this.#click(event), { capture: true })
  }

  /** Whether to keep the browser from handling gestures on the element. */
  setPreventDefault(prevent: boolean): void {
    this.#element.style.touchAction = prevent ? 'none' : ''
  }

  disableOnClick(): void {
    this.#clickListener.remove()
  }

  destroy(): void {
    this.#gestureListeners.remove()
    this.#clickListener.remove()
  }

  #start(event: PointerEvent): void {
    if (!event.isPrimary || event.button > 0) return
    const { pageX: x, pageY: y, clientX, clientY, pointerId: pointer } = event
    this.#moved = false
    this.#down = { x, y, clientX, clientY, pointer }
    this.onTouchStart(Object.assign(event, { downX: x, downY: y }))
  }

  #move(event: PointerEvent): void {
    const down = this.#down
    if (!down || event.pointerId !== down.pointer) return
    const [curX, curY] = [event.pageX - down.x, event.pageY - down.y]
    if (!this.#moved && Math.hypot(curX, curY) < tapTolerance) return
    // From now on, the element gets all events of the gesture, wherever the finger goes.
    if (!this.#moved && event.isTrusted) this.#element.setPointerCapture(event.pointerId)
    this.#moved = true
    this.#current = { curX, curY }
    this.onTouchMove(Object.assign(event, this.#current))
  }

  #end(event: PointerEvent): void {
    const down = this.#down
    if (!down || event.pointerId !== down.pointer) return
    this.#down = null
    if (!this.#moved) {
      this.onTouchEnd(event)
      return
    }
    const { curX } = this.#current
    const swipeDirection: TouchGesture['swipeDirection'] =
      curX < -swipeThreshold ? 'left' : curX > swipeThreshold ? 'right' : undefined
    this.onTouchEnd(Object.assign(event, this.#current, { swipeDirection }))
  }

  #click(event: MouseEvent): void {
    // Clicks by keyboard have no `detail`, and never end a drag.
    if (this.#moved && event.detail > 0) {
      event.preventDefault()
      event.stopPropagation()
      return
    }
    this.onclick(event)
  }
}
