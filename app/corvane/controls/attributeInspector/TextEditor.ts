import { substitute } from '../../lang'
import type Field from '../../layers/Field'
import FieldEditor, { texts } from './FieldEditor'

const template = '<textarea rows="1" dir="auto" class="toolkit-input atiField" autocomplete="off"></textarea>'

/** A text box that grows with its text. If the text should only have one line, Enter confirms it. */
export default class TextEditor extends FieldEditor {
  inputNode = this.domNode as HTMLTextAreaElement

  constructor(
    private field: Field,
    isMultiline = false,
  ) {
    super({ template, baseClass: isMultiline ? 'atiTextAreaField' : '' })
    const { inputNode } = this
    if (isMultiline) return
    inputNode.enterKeyHint = 'done'
    this.listen(inputNode, 'keydown', (event) => {
      if (event.key !== 'Enter' || event.isComposing) return
      event.preventDefault()
      inputNode.dispatchEvent(new Event('change', { bubbles: true }))
      // Close the phone's keyboard, because the user is done.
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

  /** The browser's `maxlength` would silently cut off pasted text. */
  override getProblem(): string {
    const length = this.getValue()?.length ?? 0
    const { length: maxLength } = this.field
    return maxLength && length > maxLength
      ? substitute({ length, most: maxLength }, texts.NLS_textTooLong)
      : ''
  }
}
