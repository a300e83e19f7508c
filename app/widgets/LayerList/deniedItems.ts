export interface DeniedItem {
  /** The menu item's. */
  key: string
  /** Greyed out, or not there at all. */
  denyType: 'disable' | 'hidden'
}

/** Greys out and hides what is denied, and the lines that nothing is left for to part. */
export function denyItems(menu: HTMLElement, denied: DeniedItem[]): void {
  const nodes = [...menu.querySelectorAll<HTMLElement>('.menu-item-identification')]
  for (const node of nodes) {
    node.classList.remove('menu-item-dissable', 'menu-item-hidden')
    node.ariaDisabled = null
  }
  for (const { key, denyType } of denied) {
    const node = nodes.find((entry) => entry.getAttribute('itemId') === key && !isLine(entry))
    if (!node) continue
    node.classList.add(denyType === 'disable' ? 'menu-item-dissable' : 'menu-item-hidden')
    if (denyType === 'disable') disable(node)
  }
  let last: HTMLElement | undefined
  for (const node of nodes) {
    if (isLine(node) && (!last || isLine(last))) node.classList.add('menu-item-hidden')
    if (!node.classList.contains('menu-item-hidden')) last = node
  }
  if (last && isLine(last)) last.classList.add('menu-item-hidden')
  menu.classList.toggle('no-border', !last)
}

function isLine(node: HTMLElement): boolean {
  return node.classList.contains('menu-item-line')
}

function disable(node: HTMLElement): void {
  node.ariaDisabled = 'true'
  for (const link of node.querySelectorAll<HTMLAnchorElement>('a.menu-item-description')) {
    link.href = '#'
    link.removeAttribute('target')
  }
}
