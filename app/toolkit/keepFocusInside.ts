import type Handle from './Handle'
import { listen } from './Handle'

const focusable =
  'a[href], button, input, select, textarea, [tabindex]:not([tabindex="-1"]), [contenteditable="true"]'

/**
 * Keeps the Tab key inside an element. `inOrder` sorts the stops into reading order, if the page has them in another.
 */
export default function keepFocusInside(
  element: HTMLElement,
  inOrder: (stops: HTMLElement[]) => HTMLElement[] = (stops) => stops,
): Handle {
  return listen(element, 'keydown', (event) => {
    // A dialog inside this one may have moved the focus already.
    if (event.key !== 'Tab' || event.defaultPrevented) return
    const inPage = [...element.querySelectorAll<HTMLElement>(focusable)].filter(
      (stop) => !stop.matches(':disabled') && stop.offsetParent !== null && !isPassed(stop),
    )
    const stops = inOrder(inPage)
    const active = document.activeElement as HTMLElement
    const step = event.shiftKey ? -1 : 1
    const at = stops.indexOf(active)
    // From the element itself, Tab goes to the first stop, and Shift+Tab to the last one.
    if (at < 0 && active !== element && stops.length) return
    const next = at < 0 ? stops.at(event.shiftKey ? -1 : 0) : stops.at((at + step) % stops.length)
    // If the next stop is the browser's own choice, let the browser move the focus.
    if (next && at >= 0 && inPage[inPage.indexOf(active) + step] === next) return
    event.preventDefault()
    next?.focus()
  })
}

/** In a group of radio buttons, browsers only stop at the selected one. */
function isPassed(stop: HTMLElement): boolean {
  if (!(stop instanceof HTMLInputElement) || stop.type !== 'radio' || stop.checked || !stop.name) return false
  return !!document.querySelector(`input[type="radio"][name="${CSS.escape(stop.name)}"]:checked`)
}
