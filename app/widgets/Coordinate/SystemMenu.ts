/*
 * Shows the systems as radio items and reports a click through `onSelect`. It doesn't track the
 * selection itself: the owner has to unmark the old item and mark the new one with `setSelected`.
 */
import Menu from 'toolkit/Menu'
import make from 'toolkit/make'
import type { OutputOptions } from './OutputSystem'

/** A system in the menu. */
export interface SystemItem {
  name: string
  wkid: number
  tfWkid: number | null
  forward: boolean
  outputUnit: string
  options: OutputOptions
  domNode: HTMLElement
}

/** A menu to select a system. */
export default class SystemMenu extends Menu {
  items: SystemItem[] = []

  constructor(
    label: string,
    private onSelect: (item: SystemItem) => void,
  ) {
    super(label)
  }

  addItem(item: Omit<SystemItem, 'domNode'>, label: string, unit: string): SystemItem {
    const domNode = make('button', 'system', { type: 'button', role: 'menuitemradio', tabIndex: -1 })
    // The list, the click handler and the caller share this one object, so an item from `onSelect`
    // can go straight back to `setSelected`.
    const added = { ...item, domNode }
    domNode.append(make('span', '', { textContent: label }), make('small', '', { textContent: unit }))
    this.listen(domNode, 'click', () => this.onSelect(added))
    this.items.push(added)
    this.domNode.append(domNode)
    this.setSelected(added, false)
    return added
  }

  setSelected({ domNode }: SystemItem, isSelected: boolean): void {
    domNode.classList.toggle('selected-item', isSelected)
    domNode.ariaChecked = String(isSelected)
  }
}
