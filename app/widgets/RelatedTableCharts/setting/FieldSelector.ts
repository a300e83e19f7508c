import type { FieldJSON } from 'corvane/tasks/FeatureSet'
import TooltipDialog from 'kesto/controls/TooltipDialog'
import goByKeys, { alongColumn } from 'kesto/utils/goByKeys'
import Control from 'toolkit/Control'
import make from 'toolkit/make'

type TextNode = HTMLInputElement | HTMLTextAreaElement

/** A button beside a text that puts tokens for fields into it, where the user writes. */
export default class FieldSelector extends Control {
  tooltipDialog: TooltipDialog

  constructor(
    label: string,
    fields: FieldJSON[],
    private textNode: TextNode,
  ) {
    super({
      template:
        '<button type="button" aria-haspopup="dialog"><span class="kesto-icon kesto-icon-plus"></span></button>',
      baseClass: 'kesto-icon-btn corvaneCTHover',
    })
    Object.assign(this.domNode, { title: label, ariaLabel: label })
    const list = make('div', 'corvaneCTFields')
    for (const { name, alias = name } of fields) {
      const entry = make('button', '', { type: 'button', textContent: `${alias} {${name}}` })
      this.listen(entry, 'click', () => this.insert(name))
      list.append(entry)
    }
    this.own(goByKeys(list, 'button', alongColumn))
    this.tooltipDialog = this.own(new TooltipDialog({ content: list, label }))
    this.listen(this.domNode, 'click', () => this.tooltipDialog.toggle(this.domNode))
    textNode.after(this.domNode)
  }

  private insert(name: string): void {
    const { textNode } = this
    const { selectionStart, selectionEnd, value } = textNode
    this.tooltipDialog.close()
    textNode.setRangeText(`{${name}}`, selectionStart ?? value.length, selectionEnd ?? value.length, 'end')
    textNode.dispatchEvent(new Event('input', { bubbles: true }))
    textNode.dispatchEvent(new Event('change', { bubbles: true }))
    textNode.focus()
  }
}
