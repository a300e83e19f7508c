import type Handle from './Handle'
import { listen } from './Handle'

const focusable =
  'a[href], button, input, select, textarea, [tabindex]:not([tabindex="-1"]), [contenteditable="true"]'

/**
 * The tab key goes round inside an element, as in a page of its own. `inOrder` puts the stops into the order
 * in which they are read, where the page has them otherwise.
 */
export default function keepFocusInside(
  element: HTMLElement,
  inOrder: (stops: HTMLElement[]) => HTMLElement[] = (stops) => stops,
): Handle {
  return listen(element, 'keydown', (event) => {
    // A dialog within this one may have moved the focus already.
    if (event.key !== 'Tab' || event.defaultPrevented) return
    const inPage = [...element.querySelectorAll<HTMLElement>(focusable)].filter(
      (stop) => !stop.matches(':disabled') && stop.offsetParent !== null && !isPassed(stop),
    )
    const stops = inOrder(inPage)
    const active = document.activeElement as HTMLElement
    const step = event.shiftKey ? -1 : 1
    const at = stops.indexOf(active)
    // From the element itself the way leads to its first stop, or back to the last.
    if (at < 0 && active !== element && stops.length) return
    const next = at < 0 ? stops.at(event.shiftKey ? -1 : 0) : stops.at((at + step) % stops.length)
    // The browser finds the neighbour by itself.
    if (next && at >= 0 && inPage[inPage.indexOf(active) + step] === next) return
    event.preventDefault()
    next?.focus()
  })
}

/** Of radio buttons that exclude each other, the browser stops at the checked one only. */
function isPassed(stop: HTMLElement): boolean {
  if (!(stop instanceof HTMLInputElement) || stop.type !== 'radio' || stop.checked || !stop.name) return false
  return !!document.querySelector(`input[type="radio"][name="${CSS.escape(stop.name)}"]:checked`)
}
