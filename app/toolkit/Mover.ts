import Evented from './Evented'
import type Handle from './Handle'
import { handles, listen } from './Handle'
import topic from './topic'

/** A box in window coordinates. */
export interface Bounds {
  l: number
  t: number
  w: number
  h: number
}

export interface MoverOptions {
  /** The part that the user drags; by default, the element itself. */
  handle?: HTMLElement
  /** Returns the box that the element has to stay in. Called at the start of each drag. */
  within?: () => Bounds
}

interface Offset {
  left: number
  top: number
}

interface Events {
  'first-move': Offset
  move: [at: Offset, event: PointerEvent]
  'move-stop': [at: Offset, event: PointerEvent]
}

/** Pixels that the pointer may move during a click without starting a drag. */
const dragThreshold = 3

/**
 * Lets the user drag a positioned element by a handle. From then on, `left` and `top` position it, whatever did before.
 */
export default class Mover extends Evented<Events> {
  #handle: HTMLElement
  #listeners: Handle
  #drag?: AbortController

  constructor(
    public node: HTMLElement,
    private options: MoverOptions = {},
  ) {
    super()
    this.#handle = options.handle ?? node
    const { touchAction } = this.#handle.style
    // Otherwise, browsers scroll the page when a finger drags the handle.
    this.#handle.style.touchAction = 'none'
    this.#listeners = handles(
      listen(this.#handle, 'pointerdown', (event) => this.handlePress(event)),
      { remove: () => (this.#handle.style.touchAction = touchAction) },
    )
  }

  destroy(): void {
    this.#drag?.abort()
    this.#listeners.remove()
  }

  private handlePress(event: PointerEvent): void {
    if (event.button !== 0 || !event.isPrimary || hitsControl(event.target, this.#handle)) return
    this.#drag?.abort()
    const drag = (this.#drag = new AbortController())
    const { pointerId, clientX, clientY } = event
    let moveTo: ((x: number, y: number) => Offset) | undefined
    let last: Offset | undefined

    const { signal } = drag
    listen(document, 'selectstart', (selectEvent) => selectEvent.preventDefault(), { signal })
    // Listen to the window, because the handle may be removed during the drag.
    listen(
      window,
      'pointermove',
      (moveEvent) => {
        if (moveEvent.pointerId !== pointerId) return
        const [x, y] = [moveEvent.clientX - clientX, moveEvent.clientY - clientY]
        if (!moveTo && Math.hypot(x, y) < dragThreshold) return
        if (!moveTo) {
          this.#handle.setPointerCapture(pointerId)
          topic.publish('/dnd/move/start', this)
          moveTo = startMove(this.node, this.options.within?.())
          last = moveTo(x, y)
          this.emit('first-move', last)
        } else last = moveTo(x, y)
        this.emit('move', last, moveEvent)
      },
      { signal },
    )
    const stop = (endEvent: PointerEvent) => {
      if (endEvent.pointerId !== pointerId) return
      drag.abort()
      if (last) this.emit('move-stop', last, endEvent)
    }
    listen(window, 'pointerup', stop, { signal })
    listen(window, 'pointercancel', stop, { signal })
  }
}

/** Whether a press is meant for a button or field inside the handle. */
function hitsControl(target: EventTarget | null, handle: HTMLElement): boolean {
  const control = target instanceof Element && target.closest('button, a[href], input, select, textarea')
  return !!control && control !== handle && handle.contains(control)
}

/** Fixes the element at its current position, and returns the function that moves it from there. */
function startMove(node: HTMLElement, bounds?: Bounds): (x: number, y: number) => Offset {
  const box = node.getBoundingClientRect()
  const { style } = node
  const computed = getComputedStyle(node)
  const [left, top] = [Number.parseFloat(computed.left) || 0, Number.parseFloat(computed.top) || 0]
  // An element that is stretched between two edges would lose its size when one of them is set to `auto`.
  const { width, height } = computed
  Object.assign(style, { left: `${left}px`, top: `${top}px`, right: 'auto', bottom: 'auto' })
  const newBox = node.getBoundingClientRect()
  if (newBox.width !== box.width) style.width = width
  if (newBox.height !== box.height) style.height = height

  return (x, y) => {
    const offset = {
      left: left + (bounds ? clampStep(x, box.left, box.width, bounds.l, bounds.w) : x),
      top: top + (bounds ? clampStep(y, box.top, box.height, bounds.t, bounds.h) : y),
    }
    style.left = `${offset.left}px`
    style.top = `${offset.top}px`
    return offset
  }
}

/** Limits a step so that the whole length stays within the bounds, or its start if it is too long. */
function clampStep(
  step: number,
  start: number,
  length: number,
  boundsStart: number,
  boundsLength: number,
): number {
  const furthest = boundsStart + boundsLength - length
  return Math.max(boundsStart, Math.min(furthest, start + step)) - start
}
