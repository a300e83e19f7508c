import type Handle from './Handle'
import { handles, listen } from './Handle'
import { frontOfPage } from './openModal'

/**
 * Shows a popover above everything else on the page. Escape, the back gesture of phones, and a press outside the
 * popover and its opener call `leave`, which should remove the handle. A press passes the pressed element. The focus
 * then returns to where it was.
 */
export default function openPopover(
  popover: HTMLElement,
  leave: (pressed?: Node) => void,
  opener?: HTMLElement,
): Handle {
  const { activeElement } = document
  const origin = activeElement === document.body ? opener : (activeElement as HTMLElement | null)
  popover.showPopover()
  // Ignore presses in a dialog above the popover.
  const isElsewhere = (target: Node) =>
    frontOfPage().contains(popover) && !popover.contains(target) && !opener?.contains(target)
  // Without a watcher, the back gesture would close the dialog below, and everything entered there would be lost.
  const watcher = 'CloseWatcher' in window ? new CloseWatcher() : null
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return
    // Elements below the popover handle Escape, too.
    event.preventDefault()
    event.stopPropagation()
    leave()
  }
  return handles(
    ...(watcher ? [listen(watcher, 'close', () => leave()), { remove: () => watcher.destroy() }] : []),
    listen(popover, 'keydown', press),
    listen(opener ?? popover, 'keydown', press),
    listen(window, 'pointerdown', ({ target }) => isElsewhere(target as Node) && leave(target as Node), {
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
