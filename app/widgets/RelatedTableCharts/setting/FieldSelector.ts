import type { FieldJSON } from 'corvane/tasks/FeatureSet'
import Control from 'toolkit/Control'
import Menu from 'toolkit/Menu'
import make from 'toolkit/make'

type TextNode = HTMLInputElement | HTMLTextAreaElement

/** A button next to a text box. It inserts tokens for fields at the cursor. */
export default class FieldSelector extends Control {
  constructor(
    label: string,
    fields: FieldJSON[],
    private textNode: TextNode,
  ) {
    super({
      template:
        '<button type="button" aria-haspopup="menu"><span class="kesto-icon kesto-icon-plus"></span></button>',
      baseClass: 'kesto-icon-btn corvaneCTHover',
    })
    Object.assign(this.domNode, { title: label, ariaLabel: label })
    const menu = this.own(new Menu(label, { baseClass: 'corvaneCTFields' }))
    for (const { name, alias = name } of fields) {
      const entry = make('button', '', {
        type: 'button',
        role: 'menuitem',
        textContent: `${alias} {${name}}`,
      })
      this.listen(entry, 'click', () => this.insert(name))
      menu.domNode.append(entry)
    }
    this.listen(this.domNode, 'click', () => menu.toggle(this.domNode))
    textNode.after(this.domNode)
  }

  private insert(name: string): void {
    const { textNode } = this
    const { selectionStart, selectionEnd, value } = textNode
    textNode.setRangeText(`{${name}}`, selectionStart ?? value.length, selectionEnd ?? value.length, 'end')
    textNode.dispatchEvent(new Event('input', { bubbles: true }))
    textNode.dispatchEvent(new Event('change', { bubbles: true }))
    textNode.focus()
  }
}
