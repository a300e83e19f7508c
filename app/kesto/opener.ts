/** The buttons that panels and widgets were opened with. */
const openers = new WeakMap<HTMLElement, HTMLButtonElement>()

/** Who opens something by keyboard goes on in it, at `place`, and comes back to the button when it closes. */
export function enter(opened: HTMLElement, place = opened): void {
  const opener = document.activeElement
  if (!(opener instanceof HTMLButtonElement) || opened.contains(opener)) return
  openers.set(opened, opener)
  if (opener.matches(':focus-visible')) place.focus({ preventScroll: true })
}

/** Hides what is closed. */
export function leave(closed: HTMLElement): void {
  const hadFocus = closed.contains(document.activeElement)
  closed.style.display = 'none'
  if (hadFocus) openers.get(closed)?.focus()
}
