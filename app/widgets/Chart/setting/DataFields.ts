import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type { FieldChoice } from './fieldChoices'
import type texts from './nls/strings.json'

interface Item {
  name: string
  node: HTMLElement
  box: HTMLInputElement
}

const template = `
<div>
  <div class="fields-content" role="group" aria-label="\${valueFields}" data-attach-point="listNode"></div>
  <div class="moves">
    <button type="button" class="up-icon" title="\${moveUp}" aria-label="\${moveUp}" data-attach-point="btnUp"></button>
    <button type="button" class="down-icon" title="\${moveDown}" aria-label="\${moveDown}" data-attach-point="btnDown"></button>
  </div>
</div>`

/** Check boxes for fields, in the order in which the chart shows them. The highlighted field can be moved. */
export default class DataFields extends Control<{ change: object; move: object }> {
  onChange = this.hook('change')
  private list = this.attached('listNode')
  private btnUp = this.attached('btnUp')
  private btnDown = this.attached('btnDown')
  private items: Item[] = []
  private highlighted: Item | null = null

  constructor(nls: typeof texts, node?: HTMLElement | null) {
    super({ template, texts: nls, baseClass: 'kesto-widget-chart-setting-data-fields' }, node)
    this.listen(this.list, 'click', ({ target }) => this.click(target as Element))
    // For keyboard users, highlight the field that has the focus.
    this.listen(this.list, 'focusin', ({ target }) => {
      if ((target as Element).matches(':focus-visible')) this.highlight(this.itemAt(target as Element))
    })
    this.listen(this.btnUp, 'click', () => this.move(-1))
    this.listen(this.btnDown, 'click', () => this.move(1))
  }

  setFields(fields: (FieldChoice & { checked?: boolean })[]): void {
    this.clear()
    this.items = fields.map(({ name, alias, checked = false }) => {
      const box = make('input', '', { type: 'checkbox', checked, ariaLabel: alias || name })
      // The label is larger than the check box, so that it is easy to tap.
      const boxLabel = make('label', 'tick')
      boxLabel.append(box)
      const node = make('div', 'field-item')
      node.append(boxLabel, make('span', 'alias', { textContent: alias || name }))
      return { name, node, box }
    })
    this.list.append(...this.items.map(({ node }) => node))
    this.updateMoveButtons()
    this.onChange()
  }

  /** Selects these fields, and moves them to the top in this order. */
  selectFields(names: string[]): void {
    for (const name of Array.isArray(names) ? [...names].reverse() : []) {
      const item = this.items.find((other) => other.name === name)
      if (!item) continue
      item.box.checked = true
      this.items = [item, ...this.items.filter((other) => other !== item)]
      this.list.prepend(item.node)
    }
    this.updateMoveButtons()
    this.onChange()
  }

  getSelectedFieldNames(): string[] {
    return this.items.filter(({ box }) => box.checked).map(({ name }) => name)
  }

  clear(): void {
    this.items = []
    this.highlighted = null
    this.list.replaceChildren()
    this.onChange()
  }

  focus(): void {
    this.items[0]?.box.focus()
  }

  private itemAt(target: Element): Item | null {
    return this.items.find(({ node }) => node.contains(target)) ?? null
  }

  private click(target: Element): void {
    const item = this.itemAt(target)
    if (!item) return
    if (target === item.box) {
      this.highlight(item.box.checked ? item : null)
      this.onChange()
    } else if (!target.closest('.tick')) this.highlight(item)
  }

  private highlight(item: Item | null): void {
    this.highlighted?.node.classList.remove('selected')
    this.highlighted = item
    item?.node.classList.add('selected')
    this.updateMoveButtons()
  }

  private move(step: number): void {
    const { items, highlighted: item } = this
    if (!item) return
    const index = items.indexOf(item)
    const other = items[index + step]
    if (!other) return
    items[index] = other
    items[index + step] = item
    if (step < 0) other.node.before(item.node)
    else other.node.after(item.node)
    item.node.scrollIntoView({ block: 'nearest' })
    this.updateMoveButtons()
    this.emit('move', {})
  }

  private updateMoveButtons(): void {
    const index = this.highlighted ? this.items.indexOf(this.highlighted) : -1
    const setEnabled = (button: HTMLElement, canMove: boolean) => {
      button.classList.toggle('high-light', canMove)
      button.ariaDisabled = String(!canMove)
    }
    setEnabled(this.btnUp, index > 0)
    setEnabled(this.btnDown, index >= 0 && index < this.items.length - 1)
  }
}
