import type Graphic from 'corvane/graphic'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type { Description } from './describeResult'
import { createRelatedTables, createTable } from './resultTables'

/** A result in the list, with the same content as its pop-up on the map. */
export default class ResultItem extends Control {
  private button = make('button', 'result-item-title', { type: 'button' })

  constructor(
    readonly feature: Graphic,
    { title, rows, related }: Description,
  ) {
    super({ template: '<li class="query-result-item"></li>' })
    this.button.append(make('bdi', '', { textContent: title }))
    this.domNode.append(this.button, createTable('feature-attributes', rows, ':'))
    for (const group of related) {
      const section = make('details', 'relationship-attr')
      section.append(make('summary', '', { textContent: group.heading }))
      section.addEventListener('toggle', () => section.append(...createRelatedTables(group, ':')), {
        once: true,
      })
      this.domNode.append(section)
    }
  }

  setSelected(isSelected: boolean): void {
    this.domNode.classList.toggle('kesto-state-active', isSelected)
    this.button.ariaCurrent = isSelected ? 'true' : null
  }
}
