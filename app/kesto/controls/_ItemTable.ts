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
  #all = this.own(new ItemPages())
  #filtered = this.own(new ItemPages())

  constructor(node?: HTMLElement | null) {
    super({ baseClass: 'kesto-item-table' }, node)
    for (const pages of [this.#all, this.#filtered]) {
      pages.placeAt(this)
      pages.on('update', () => this.emit('update'))
    }
    this.showAllItemsSection()
    this.listen(this.domNode, 'click', ({ target }) => {
      const node = (target as Element).closest('.choose')?.closest<ItemNode>('.item')
      if (!node) return
      markItem(node, !isMarked(node))
      this.emit('item-dom-clicked', node)
    })
  }

  set onCreateItemContent(hook: ItemContentHook | null) {
    this.#all.onCreateItemContent = this.#filtered.onCreateItemContent = hook
  }

  searchAllItems(query: PortalQuery): void {
    this.#all.search(this.portalUrl, query)
  }

  searchFilteredItems(query: PortalQuery): void {
    this.#filtered.search(this.portalUrl, query)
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
    this.#all.domNode.hidden = false
    this.#filtered.domNode.hidden = true
  }

  showFilterItemsSection(): void {
    this.#all.domNode.hidden = true
    this.#filtered.domNode.hidden = false
  }

  clear(): void {
    this.filteredQuery = null
    this.filteredText = ''
    this.#all.clear()
    this.#filtered.clear()
    this.showAllItemsSection()
  }

  show(): void {
    this.domNode.hidden = false
  }

  hide(): void {
    this.domNode.hidden = true
  }
}

export function isMarked(node: ItemNode): boolean {
  return node.classList.contains(activeClass)
}

export function markItem(node: ItemNode, isActive: boolean): void {
  node.classList.toggle(activeClass, isActive)
  node.querySelector('.choose')!.ariaPressed = String(isActive)
}

/** The selected items in an element. */
export function markedItems(element: HTMLElement): ItemNode[] {
  return [...element.querySelectorAll<ItemNode>(`.item.${activeClass}`)]
}
