import type Handle from './Handle'
import { listen } from './Handle'

const focusable =
  'a[href], button, input, select, textarea, [tabindex]:not([tabindex="-1"]), [contenteditable="true"]'

/**
 * Keeps the Tab key inside an element. `sortStops` sorts the stops into reading order, if the page has them in another.
 */
export default function trapFocus(
  element: HTMLElement,
  sortStops: (stops: HTMLElement[]) => HTMLElement[] = (stops) => stops,
): Handle {
  return listen(element, 'keydown', (event) => {
    // A dialog inside this one may have moved the focus already.
    if (event.key !== 'Tab' || event.defaultPrevented) return
    const pageStops = [...element.querySelectorAll<HTMLElement>(focusable)].filter(
      (stop) => !stop.matches(':disabled') && stop.offsetParent !== null && !isSkipped(stop),
    )
    const stops = sortStops(pageStops)
    const active = document.activeElement as HTMLElement
    const step = event.shiftKey ? -1 : 1
    const index = stops.indexOf(active)
    // From the element itself, Tab goes to the first stop, and Shift+Tab to the last one.
    if (index < 0 && active !== element && stops.length) return
    const next = index < 0 ? stops.at(event.shiftKey ? -1 : 0) : stops.at((index + step) % stops.length)
    // If the next stop is the browser's own choice, let the browser move the focus.
    if (next && index >= 0 && pageStops[pageStops.indexOf(active) + step] === next) return
    event.preventDefault()
    next?.focus()
  })
}

/** In a group of radio buttons, browsers only stop at the selected one. */
function isSkipped(stop: HTMLElement): boolean {
  if (!(stop instanceof HTMLInputElement) || stop.type !== 'radio' || stop.checked || !stop.name) return false
  return !!document.querySelector(`input[type="radio"][name="${CSS.escape(stop.name)}"]:checked`)
}
