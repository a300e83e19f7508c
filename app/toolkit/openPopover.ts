import type Handle from './Handle'
import { handles, listen } from './Handle'
import { frontOfPage } from './openModal'

/**
 * Shows a popover above all else in the page. Escape, a phone's way back and a press elsewhere than in it and its opener
 * ask `leave` to let go of the handle, the press by naming what was pressed; then it is gone, and the focus back where it
 * came from.
 */
export default function openPopover(
  popover: HTMLElement,
  leave: (pressed?: Node) => void,
  opener?: HTMLElement,
): Handle {
  const { activeElement } = document
  const origin = activeElement === document.body ? opener : (activeElement as HTMLElement | null)
  popover.showPopover()
  // What is done in a dialog above it doesn't concern it.
  const isElsewhere = (target: Node) =>
    frontOfPage().contains(popover) && !popover.contains(target) && !opener?.contains(target)
  // Without one, the way back would close the dialog below, with all that was written there.
  const watcher = 'CloseWatcher' in window ? new CloseWatcher() : null
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return
    // What lies below has an answer to this key, too.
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
