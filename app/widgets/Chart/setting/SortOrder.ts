import TooltipDialog from 'kesto/controls/TooltipDialog'
import { getRandomString } from 'kesto/utils/texts'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type texts from './nls/strings.json'

const orders = { asc: 'ascending', des: 'descending' } as const

export type Order = keyof typeof orders

/** A button that shows the sort order of the categories, and opens a dialog to change it. */
export default class SortOrder extends Control<{ change: object }> {
  private dialog: TooltipDialog
  private inputs: HTMLInputElement[]

  constructor(
    private nls: typeof texts,
    node?: HTMLElement | null,
  ) {
    super({ template: '<button type="button" class="kesto-btn kesto-btn-vacation"></button>' }, node)
    const name = `chart_${getRandomString()}`
    const list = make('div', 'kesto-chart-sort-order', { role: 'radiogroup', ariaLabel: nls.sortOrder })
    this.inputs = Object.entries(orders).map(([value, textKey]) => {
      const input = make('input', '', { type: 'radio', name, value })
      const label = make('label')
      label.append(input, nls[textKey])
      list.append(label)
      this.listen(input, 'change', () => {
        this.updateText()
        this.emit('change', {})
      })
      return input
    })
    this.dialog = this.own(new TooltipDialog({ content: list, label: nls.sortOrder }))
    Object.assign(this.domNode, { title: nls.sortOrder, ariaHasPopup: 'dialog' })
    this.listen(this.domNode, 'click', () => this.dialog.toggle(this.domNode))
    this.value = 'asc'
  }

  get value(): Order {
    return this.inputs[1]!.checked ? 'des' : 'asc'
  }

  /** Everything except "des" means ascending. */
  set value(order: string | undefined) {
    for (const input of this.inputs) input.checked = (input.value === 'des') === (order === 'des')
    this.updateText()
  }

  private updateText(): void {
    this.domNode.textContent = this.nls[orders[this.value]]
  }
}
