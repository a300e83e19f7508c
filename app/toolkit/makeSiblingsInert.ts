import type Handle from './Handle'

/** Makes the elements under an overlay unreachable by keyboard, too. Removing the handle restores the focus. */
export default function makeSiblingsInert(overlay: Element): Handle {
  const { activeElement } = document
  const siblings = [...(overlay.parentElement?.children ?? [])]
  const inertElements = siblings.filter(
    (element): element is HTMLElement =>
      element instanceof HTMLElement && element !== overlay && !element.inert,
  )
  const hadFocus = inertElements.some((element) => element.contains(activeElement))
  for (const element of inertElements) element.inert = true
  return {
    remove() {
      for (const element of inertElements) element.inert = false
      const isFocusLost = document.activeElement === document.body
      if (inertElements.length && hadFocus && isFocusLost)
        (activeElement as HTMLElement).focus({ preventScroll: true })
      inertElements.length = 0
    },
  }
}
