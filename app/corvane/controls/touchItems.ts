import showMarkup from 'toolkit/showMarkup'

/** An entry of a navigation bar or an info view. */
export interface TouchItem {
  name?: string
  /** "img" for an icon, "span" for a text, "div" for a panel. */
  type: 'img' | 'span' | 'div'
  /** Markup. */
  text?: string
  src?: string
  /** The icon while it is selected. */
  srcAlt?: string
  /** What the icon does, for tooltips and screen readers. */
  label?: string
  /** A style class for its position in the bar. */
  position?: string
  /** Selecting one icon of a group unselects the others. */
  toggleGroup?: string
  className?: string
  style?: string
  /** The index of its section. */
  section?: number
  toggleState?: 'ON' | 'OFF'
  /** The item's element. */
  _node?: HTMLElement
}

const items = new WeakMap<Element, { item: TouchItem; index: number }>()

/** The item that an element belongs to, and its index in the list. */
export function findItem(element: Element): { item: TouchItem; index: number } | undefined {
  return items.get(element)
}

export function createItemNode(item: TouchItem, index: number): HTMLElement {
  const node = document.createElement(item.type)
  if (node instanceof HTMLImageElement) {
    node.src = item.src ?? ''
    node.alt = item.label ?? item.name ?? ''
    node.title = node.alt
    node.role = 'button'
    node.tabIndex = 0
    node.draggable = false
  }
  if (item.className) node.className = item.className
  if (item.type !== 'img') showMarkup(node, item.text)
  item._node = node
  items.set(node, { item, index })
  return node
}

export function getElement(node: HTMLElement | string): HTMLElement {
  const element = typeof node === 'string' ? document.getElementById(node) : node
  if (!element) throw new Error(`There is no element "${node}".`)
  return element
}
