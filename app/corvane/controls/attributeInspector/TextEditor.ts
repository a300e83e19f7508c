import type Field from '../../layers/Field'
import FieldEditor from './FieldEditor'

const template = '<textarea rows="1" dir="auto" class="toolkit-input atiField" autocomplete="off"></textarea>'

/** A text, which is always seen whole. In one that isn't meant for several lines, Enter ends it. */
export default class TextEditor extends FieldEditor {
  inputNode = this.domNode as HTMLTextAreaElement

  constructor({ length }: Field, hasLines = false) {
    super({ template, baseClass: hasLines ? 'atiTextAreaField' : '' })
    const { inputNode } = this
    if (length) inputNode.maxLength = length
    if (hasLines) return
    inputNode.enterKeyHint = 'done'
    this.listen(inputNode, 'keydown', (event) => {
      if (event.key !== 'Enter' || event.isComposing) return
      event.preventDefault()
      inputNode.dispatchEvent(new Event('change', { bubbles: true }))
      // A phone's keyboard goes once the user is done.
      if (matchMedia('(pointer: coarse)').matches) inputNode.blur()
    })
  }

  getValue(): string | null {
    return this.inputNode.value.trim() || null
  }

  show(value: unknown): boolean {
    this.inputNode.value = String(value ?? '')
    return true
  }
}
