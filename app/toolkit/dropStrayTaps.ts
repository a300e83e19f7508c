import type Handle from './Handle'
import { handles, listen } from './Handle'

/** Where a finger came down, on what, and all that lay there. */
interface Tap {
  x: number
  y: number
  path: EventTarget[]
  under: Element[]
}

/**
 * A browser makes the click of a tap after the finger has left, and gives it to whatever lies there by then. From now
 * on the page drops it when that has opened, or come to light, since the finger came down.
 */
export default function dropStrayTaps(): Handle {
  let tap: Tap | null = null
  const judge = (event: MouseEvent) => {
    // Keys and programs click without a pointer.
    if (!tap || !event.isTrusted || !event.detail) return
    if (!isMeant(event.target as Element, tap)) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    // What a label clicks in turn is its own affair.
    if (event.type === 'click') tap = null
  }
  const options = { capture: true }
  return handles(
    listen(
      window,
      'pointerdown',
      (event) => {
        const { pointerType, clientX: x, clientY: y } = event
        const isFinger = pointerType !== 'mouse'
        tap = isFinger ? { x, y, path: event.composedPath(), under: document.elementsFromPoint(x, y) } : null
      },
      options,
    ),
    ...(['mousedown', 'mouseup', 'click'] as const).map((type) => listen(window, type, judge, options)),
  )
}

function isMeant(target: Element, { x, y, path, under }: Tap): boolean {
  const pressed = path[0] as Element
  const isPressed = (element: Element) => path.includes(element) || pressed.contains(element)
  // The browser may choose a button beside the finger, as long as the finger is still on what it came down on.
  const now = document.elementFromPoint(x, y)
  if (isPressed(target) || !now || isPressed(now)) return true
  // What is drawn anew while it is pressed stands for what was there.
  return !pressed.isConnected && !under.includes(now)
}
