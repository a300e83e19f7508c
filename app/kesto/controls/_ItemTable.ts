import Control from 'toolkit/Control'
import type { PortalQuery } from '../Portal'
import './css/itemTable.css'
import ItemPages, { type ItemContentHook, type ItemNode } from './itemSelector/ItemPages'

export type { ItemContentHook, ItemNode } from './itemSelector/ItemPages'

interface Events {
  /** The item is marked by now, or no longer. */
  'item-dom-clicked': [node: ItemNode]
  /** Other items stand there. */
  update: []
}

const activeClass = 'kesto-state-active'

/** A portal's items to choose one from, page by page: all of a search, or those that a text finds among them. */
export default class _ItemTable extends Control<Events> {
  declaredClass = 'kesto.controls._ItemTable'
  portalUrl = ''
  /** What a text is looked for in; until there is something, a search does nothing. */
  filteredQuery: PortalQuery | null = null
  /** The text that was looked for last. */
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

  /** Shows what a text finds; the empty text shows all again. */
  filter(text: string): void {
    if (text && !this.filteredQuery) return
    this.filteredText = text
    // In brackets, an OR in the text can't lead around what the items must be.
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

/** The marked items below an element. */
export function markedItems(element: HTMLElement): ItemNode[] {
  return [...element.querySelectorAll<ItemNode>(`.item.${activeClass}`)]
}
