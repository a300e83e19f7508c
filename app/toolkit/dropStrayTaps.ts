import type Handle from './Handle'
import { handles, listen } from './Handle'

/** The point that a finger touched, the touched element with its ancestors, and all elements at that point. */
interface Tap {
  x: number
  y: number
  path: EventTarget[]
  elementsAtPoint: Element[]
}

/**
 * Browsers send the click of a tap after the finger is lifted, to whatever is there by then. This drops the click if
 * that element has appeared or been uncovered since the finger touched the screen.
 */
export default function dropStrayTaps(): Handle {
  let tap: Tap | null = null
  const checkClick = (event: MouseEvent) => {
    // Clicks by keyboard or by code have no pointer.
    if (!tap || !event.isTrusted || !event.detail) return
    if (!isIntended(event.target as Element, tap)) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    // A click on a label causes another one on its field, which needs no check.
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
        tap = isFinger
          ? { x, y, path: event.composedPath(), elementsAtPoint: document.elementsFromPoint(x, y) }
          : null
      },
      options,
    ),
    ...(['mousedown', 'mouseup', 'click'] as const).map((type) => listen(window, type, checkClick, options)),
  )
}

function isIntended(target: Element, { x, y, path, elementsAtPoint }: Tap): boolean {
  const pressed = path[0] as Element
  const isPressed = (element: Element) => path.includes(element) || pressed.contains(element)
  // Browsers may send the click to a button nearby. That is fine if the finger is still on the same element.
  const currentElement = document.elementFromPoint(x, y)
  if (isPressed(target) || !currentElement || isPressed(currentElement)) return true
  // If the pressed element was replaced, and a new one is there now, the page has redrawn it.
  return !pressed.isConnected && !elementsAtPoint.includes(currentElement)
}
