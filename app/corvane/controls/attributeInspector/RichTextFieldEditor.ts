/*
 * Wraps a rich text editor so that a row sees only changes to the text itself. Markup is sanitized
 * on its way in and read back as markup. This class sends "input" but not "change", so FieldRow
 * commits the text when the focus leaves.
 */
import { sanitizeHTML } from 'toolkit/html'
import RichTextEditor from 'toolkit/RichTextEditor'
import { substitute } from '../../lang'
import type Field from '../../layers/Field'
import richTextTools from '../../nls/richTextTools'
import FieldEditor, { texts } from './FieldEditor'

const tools = [
  ...['bold', 'italic', 'underline', 'foreColor', 'hiliteColor', '|'],
  ...['justifyLeft', 'justifyCenter', 'justifyRight', 'justifyFull', '|'],
  ...['insertOrderedList', 'insertUnorderedList', 'indent', 'outdent', '|', 'createLink'],
]

/** Edits a text with markup. */
export default class RichTextFieldEditor extends FieldEditor {
  inputNode: HTMLElement
  #editor: RichTextEditor

  constructor(
    private field: Field,
    commands = tools,
  ) {
    super({ baseClass: 'atiField atiRichTextField' })
    this.#editor = this.own(new RichTextEditor({ commands, texts: richTextTools }).placeAt(this))
    this.inputNode = this.#editor.area
    // Input in the toolbar, such as a color or a URL, doesn't change the text yet.
    for (const type of ['input', 'change'])
      this.listen(this.#editor.domNode, type, (event) => event.stopPropagation())
    // This event starts at the outer node, above the listeners that stop the editor's own events,
    // so it still reaches the row.
    this.own(
      this.#editor.on('change', () => this.domNode.dispatchEvent(new Event('input', { bubbles: true }))),
    )
  }

  /** Null if there is only markup without any text or image. */
  getValue(): string | null {
    const { area, value } = this.#editor
    // Markup such as "<p><br></p>" counts as null, so a required field is then reported as
    // missing.
    return area.textContent.trim() || area.querySelector('img') ? value : null
  }

  show(value: unknown): boolean {
    this.#editor.value = sanitizeHTML(value)
    return true
  }

  override getProblem(): string {
    const length = this.getValue()?.length ?? 0
    // A length of 0 or none means no limit. The tags count too: "<b>Hi</b>" takes 9 characters,
    // not 2.
    const maxLength = this.field.length || Number.POSITIVE_INFINITY
    return length > maxLength ? substitute({ length, most: maxLength }, texts.NLS_tooLong) : ''
  }
}
