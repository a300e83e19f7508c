import type Handle from './Handle'

/** Makes the elements under an overlay unreachable by keyboard, too. Removing the handle restores the focus. */
export default function coverSiblings(cover: Element): Handle {
  const { activeElement } = document
  const siblings = [...(cover.parentElement?.children ?? [])]
  const covered = siblings.filter(
    (element): element is HTMLElement =>
      element instanceof HTMLElement && element !== cover && !element.inert,
  )
  const hadFocus = covered.some((element) => element.contains(activeElement))
  for (const element of covered) element.inert = true
  return {
    remove() {
      for (const element of covered) element.inert = false
      const isFree = document.activeElement === document.body
      if (covered.length && hadFocus && isFree) (activeElement as HTMLElement).focus({ preventScroll: true })
      covered.length = 0
    },
  }
}
