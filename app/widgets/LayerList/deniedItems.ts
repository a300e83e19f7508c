/**
 * Marks menu items as disabled or hidden through classes and ARIA state. denyItems first clears
 * the marks of the previous run, so it can be called at each opening with a new list. Separators
 * come last, because they depend on which items are still visible. The addresses of disabled links
 * are overwritten and not restored here, so PopupMenu rewrites the links before each call.
 */
export interface DeniedItem {
  /** The key of the menu item. */
  key: string
  /** Whether the item is disabled or hidden. */
  denyType: 'disable' | 'hidden'
}

/** Disables or hides items, and hides separators that are no longer between items. */
export function denyItems(menu: HTMLElement, denied: DeniedItem[]): void {
  const nodes = [...menu.querySelectorAll<HTMLElement>('.menu-item-identification')]
  for (const node of nodes) {
    node.classList.remove('menu-item-dissable', 'menu-item-hidden')
    node.ariaDisabled = null
  }
  for (const { key, denyType } of denied) {
    const node = nodes.find((entry) => entry.getAttribute('itemId') === key && !isSeparator(entry))
    if (!node) continue
    node.classList.add(denyType === 'disable' ? 'menu-item-dissable' : 'menu-item-hidden')
    if (denyType === 'disable') disable(node)
  }
  // If "b" is hidden in "a - b - c", the second separator follows another separator and is hidden,
  // which leaves "a - c".
  let lastVisible: HTMLElement | undefined
  for (const node of nodes) {
    if (isSeparator(node) && (!lastVisible || isSeparator(lastVisible)))
      node.classList.add('menu-item-hidden')
    if (!node.classList.contains('menu-item-hidden')) lastVisible = node
  }
  // The loop only looks backwards, so one separator can remain at the end.
  if (lastVisible && isSeparator(lastVisible)) lastVisible.classList.add('menu-item-hidden')
  menu.classList.toggle('no-border', !lastVisible)
}

function isSeparator(node: HTMLElement): boolean {
  return node.classList.contains('menu-item-line')
}

function disable(node: HTMLElement): void {
  node.ariaDisabled = 'true'
  for (const link of node.querySelectorAll<HTMLAnchorElement>('a.menu-item-description')) {
    link.href = '#'
    link.removeAttribute('target')
  }
}
