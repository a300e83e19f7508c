import type Handle from 'toolkit/Handle'
import { listen } from 'toolkit/Handle'

const focusable =
  'a[href], button, input, select, textarea, [tabindex]:not([tabindex="-1"]), [contenteditable="true"]'

/** The tab key goes round inside an element, as in a page of its own. */
export function keepFocusInside(element: HTMLElement): Handle {
  return listen(element, 'keydown', (event) => {
    if (event.key !== 'Tab') return
    const stops = [...element.querySelectorAll<HTMLElement>(focusable)].filter(
      (stop) => !stop.matches(':disabled') && stop.offsetParent !== null,
    )
    const [first, last] = [stops[0], stops.at(-1)]
    if (!first || !last) {
      event.preventDefault()
      return
    }
    const active = document.activeElement
    if (event.shiftKey && (active === first || active === element)) {
      event.preventDefault()
      last.focus()
    } else if (!event.shiftKey && active === last) {
      event.preventDefault()
      first.focus()
    }
  })
}
