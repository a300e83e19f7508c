import goByKeys, { alongColumn } from 'kesto/utils/goByKeys'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type { OutputOptions } from './OutputSystem'

/** One system of the menu, ready for use. */
export interface SystemItem {
  name: string
  wkid: number
  tfWkid: number | null
  forward: boolean
  outputUnit: string
  options: OutputOptions
  domNode: HTMLElement
}

/** The list of systems to choose from. "leave" tells that the user turned to something else. */
export default class SystemMenu extends Control<{ choose: SystemItem; leave: object }> {
  items: SystemItem[] = []

  constructor(label: string) {
    super({ template: '<div role="menu"></div>' })
    this.domNode.ariaLabel = label
    this.own(goByKeys(this.domNode, '.system', alongColumn))
    this.listen(this.domNode, 'keydown', (event) => {
      if (event.key !== 'Escape' && event.key !== 'Tab') return
      // The tab key goes on from the menu's button.
      if (event.key === 'Escape') event.preventDefault()
      event.stopPropagation()
      this.emit('leave', {})
    })
  }

  addItem(item: Omit<SystemItem, 'domNode'>, label: string, unit: string): SystemItem {
    const domNode = make('button', 'system', { type: 'button', role: 'menuitemradio', tabIndex: -1 })
    const added = { ...item, domNode }
    domNode.append(make('span', '', { textContent: label }), make('small', '', { textContent: unit }))
    this.listen(domNode, 'click', () => this.emit('choose', added))
    this.items.push(added)
    this.domNode.append(domNode)
    this.mark(added, false)
    return added
  }

  mark({ domNode }: SystemItem, isSelected: boolean): void {
    domNode.classList.toggle('selected-item', isSelected)
    domNode.ariaChecked = String(isSelected)
  }
}
