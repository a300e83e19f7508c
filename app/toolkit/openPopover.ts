import type Handle from './Handle'
import { handles, listen } from './Handle'
import { getOverlayContainer } from './openModal'

/**
 * Shows a popover above everything else on the page. Escape, the back gesture of phones, and a press outside the
 * popover and its opener call `requestClose`, which should remove the handle. A press passes the pressed element. The
 * focus then returns to where it was.
 */
export default function openPopover(
  popover: HTMLElement,
  requestClose: (pressed?: Node) => void,
  opener?: HTMLElement,
): Handle {
  const { activeElement } = document
  const origin = activeElement === document.body ? opener : (activeElement as HTMLElement | null)
  popover.showPopover()
  // Ignore presses in a dialog above the popover.
  const isOutside = (target: Node) =>
    getOverlayContainer().contains(popover) && !popover.contains(target) && !opener?.contains(target)
  // Without a watcher, the back gesture would close the dialog below, and everything entered there would be lost.
  const watcher = 'CloseWatcher' in window ? new CloseWatcher() : null
  const handleKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return
    // Elements below the popover handle Escape, too.
    event.preventDefault()
    event.stopPropagation()
    requestClose()
  }
  return handles(
    ...(watcher ? [listen(watcher, 'close', () => requestClose()), { remove: () => watcher.destroy() }] : []),
    listen(popover, 'keydown', handleKey),
    listen(opener ?? popover, 'keydown', handleKey),
    listen(window, 'pointerdown', ({ target }) => isOutside(target as Node) && requestClose(target as Node), {
      capture: true,
    }),
    {
      remove() {
        const hadFocus = popover.contains(document.activeElement)
        if (popover.matches(':popover-open')) popover.hidePopover()
        if (hadFocus) origin?.focus({ preventScroll: true })
      },
    },
  )
}
