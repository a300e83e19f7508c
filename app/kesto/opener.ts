/** The buttons that panels and widgets were opened with. */
const openers = new WeakMap<HTMLElement, HTMLButtonElement>()

/** If the user opened something by keyboard, moves the focus to `target`. `hideClosed` returns it to the button. */
export function focusOpened(opened: HTMLElement, target = opened): void {
  const opener = document.activeElement
  if (!(opener instanceof HTMLButtonElement) || opened.contains(opener)) return
  openers.set(opened, opener)
  if (opener.matches(':focus-visible')) target.focus({ preventScroll: true })
}

/** Hides a closed element, and returns the focus to the button that opened it. */
export function hideClosed(closed: HTMLElement): void {
  const hadFocus = closed.contains(document.activeElement)
  closed.style.display = 'none'
  if (hadFocus) openers.get(closed)?.focus()
}
