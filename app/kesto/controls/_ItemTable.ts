import Control from 'toolkit/Control'
import type { PortalQuery } from '../Portal'
import './css/itemTable.css'
import ItemPages, { type ItemContentHook, type ItemNode } from './itemSelector/ItemPages'

export type { ItemContentHook, ItemNode } from './itemSelector/ItemPages'

interface Events {
  /** Fires after the item has been selected or deselected. */
  'item-dom-clicked': [node: ItemNode]
  /** Fires when the table shows other items. */
  update: []
}

const activeClass = 'kesto-state-active'

/** Pages of portal items to select one from: all results of a query, or those that match a text. */
export default class _ItemTable extends Control<Events> {
  declaredClass = 'kesto.controls._ItemTable'
  portalUrl = ''
  /** The query for the items that a text is searched in. Without it, `filter` does nothing. */
  filteredQuery: PortalQuery | null = null
  /** The last text that was searched for. */
  filteredText = ''
  #allPages = this.own(new ItemPages())
  #filteredPages = this.own(new ItemPages())

  constructor(node?: HTMLElement | null) {
    super({ baseClass: 'kesto-item-table' }, node)
    for (const pages of [this.#allPages, this.#filteredPages]) {
      pages.placeAt(this)
      pages.on('update', () => this.emit('update'))
    }
    this.showAllItemsSection()
    this.listen(this.domNode, 'click', ({ target }) => {
      const node = (target as Element).closest('.choose')?.closest<ItemNode>('.item')
      if (!node) return
      setItemSelected(node, !isItemSelected(node))
      this.emit('item-dom-clicked', node)
    })
  }

  set onCreateItemContent(hook: ItemContentHook | null) {
    this.#allPages.onCreateItemContent = this.#filteredPages.onCreateItemContent = hook
  }

  searchAllItems(query: PortalQuery): void {
    this.#allPages.search(this.portalUrl, query)
  }

  searchFilteredItems(query: PortalQuery): void {
    this.#filteredPages.search(this.portalUrl, query)
    this.showFilterItemsSection()
  }

  /** Shows the items that match a text. An empty text shows all items again. */
  filter(text: string): void {
    if (text && !this.filteredQuery) return
    this.filteredText = text
    // Without the parentheses, an OR in the text would bypass the other conditions.
    if (text) this.searchFilteredItems({ ...this.filteredQuery!, q: `(${text}) ${this.filteredQuery!.q}` })
    else this.showAllItemsSection()
  }

  showAllItemsSection(): void {
    this.#allPages.domNode.hidden = false
    this.#filteredPages.domNode.hidden = true
  }

  showFilterItemsSection(): void {
    this.#allPages.domNode.hidden = true
    this.#filteredPages.domNode.hidden = false
  }

  clear(): void {
    this.filteredQuery = null
    this.filteredText = ''
    this.#allPages.clear()
    this.#filteredPages.clear()
    this.showAllItemsSection()
  }

  show(): void {
    this.domNode.hidden = false
  }

  hide(): void {
    this.domNode.hidden = true
  }
}

export function isItemSelected(node: ItemNode): boolean {
  return node.classList.contains(activeClass)
}

export function setItemSelected(node: ItemNode, isSelected: boolean): void {
  node.classList.toggle(activeClass, isSelected)
  node.querySelector('.choose')!.ariaPressed = String(isSelected)
}

/** The selected items in an element. */
export function findSelectedItems(element: HTMLElement): ItemNode[] {
  return [...element.querySelectorAll<ItemNode>(`.item.${activeClass}`)]
}
