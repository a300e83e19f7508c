import Control from 'toolkit/Control'
import make from 'toolkit/make'
import { substitute } from '../../lang'
import fieldText from '../../layers/fieldText'
import type FieldEditor from './FieldEditor'
import { texts } from './FieldEditor'
import type { FieldInfo } from './layerInfos'
import makeEditor, { type EditorOptions } from './makeEditor'

/** Unsaved input: it is invalid, or the service rejected it. */
export interface Draft {
  value: unknown
  reason: string
  isRejected?: boolean
}

const template = `
<tr>
  <th scope="row" class="atiLabel"><label data-attach-point="label"></label></th>
  <td class="atiValue">
    <div data-attach-point="editor"></div>
    <div class="atiNote" data-attach-point="note"></div>
    <div class="atiProblem" role="alert" data-attach-point="problem"></div>
  </td>
</tr>`

/** Milliseconds without another change until the user is considered done. */
const commitDelay = 1000
let rowCount = 0

/** A field's label and editor, with error messages below. "change" only fires for valid input. */
export default class FieldRow extends Control<{ change: { value: unknown }; reset: object }> {
  editor: FieldEditor
  draft: Draft | undefined
  #storedValue: unknown = null
  /** While "change" fires: the value before the user began to change it. */
  replacedValue: unknown
  #shownValue: unknown = null
  #valueBefore: unknown = null
  /** The last complete input. Half a number doesn't count. */
  #enteredValue: unknown = null
  #isTouched = false
  #isRequired: boolean
  #timer = 0
  #errorState = ''
  #note = this.attached('note')
  #problem = this.attached('problem')

  constructor(
    readonly info: FieldInfo,
    readonly editorOptions: EditorOptions,
  ) {
    super({ template })
    const { field, label, tooltip } = info
    const editor = this.own(makeEditor(info, editorOptions))
    this.editor = editor
    this.#isRequired = !field!.nullable && !editorOptions.isReadOnly
    editor.placeAt(this.attached('editor'))

    const labelNode = this.attached<HTMLLabelElement>('label')
    const { inputNode, domNode } = editor
    const id = `atiField_${++rowCount}`
    labelNode.textContent = label || field!.alias || field!.name
    labelNode.id = `${id}_label`
    labelNode.classList.toggle('required', this.#isRequired)
    inputNode.id ||= id
    labelNode.htmlFor = inputNode.id
    this.#problem.id = `${id}_problem`
    inputNode.setAttribute('aria-labelledby', labelNode.id)
    inputNode.setAttribute('aria-describedby', this.#problem.id)
    if (this.#isRequired) inputNode.ariaRequired = 'true'
    if (tooltip) domNode.title = tooltip

    this.listen(domNode, 'input', () => this.#handleInput())
    this.listen(domNode, 'change', () => {
      clearTimeout(this.#timer)
      if (editor.changesWhileTyping) this.#timer = window.setTimeout(() => this.commit(), commitDelay)
      else this.commit()
    })
    this.listen(domNode, 'focusout', ({ relatedTarget }) => {
      if (!domNode.contains(relatedTarget as Node | null)) this.commit()
    })
    this.own({ remove: () => clearTimeout(this.#timer) })
  }

  /** Shows the feature's value, or a draft that was entered for it earlier. */
  show(stored: unknown, draft?: Draft): void {
    clearTimeout(this.#timer)
    this.#isTouched = false
    this.#storedValue = this.#shownValue = stored
    this.draft = draft
    const isShown = this.editor.show(draft ? draft.value : stored) && (draft || !this.editor.getProblem())
    if (!isShown) this.editor.blank()
    const field = this.info.field!
    const value = fieldText({ [field.name]: stored }, field.name, { fields: [field] })
    this.#note.textContent = isShown ? '' : substitute({ value }, texts.NLS_errorInvalid)
    this.#updateError()
  }

  /** Updates the stored value, without discarding what the user has entered. */
  refresh(stored: unknown): void {
    const isUnsaved = this.draft && this.draft.value !== stored
    if (this.#isTouched || isUnsaved) this.#storedValue = stored
    else if (this.draft || stored !== this.#storedValue || stored !== this.editor.getValue())
      this.show(stored)
  }

  /** Shows a rejected value with the reason, unless the user is already entering another one. */
  showRejected(stored: unknown, draft: Draft): void {
    if (this.#isTouched) this.#storedValue = stored
    else this.show(stored, draft)
  }

  /** Reports the input if it is valid. */
  commit(): void {
    clearTimeout(this.#timer)
    if (!this.#isTouched) return
    const value = this.editor.getValue()
    const reason = this.getProblem()
    this.draft = reason ? { value, reason } : undefined
    this.#isTouched = !!reason
    this.#updateError()
    if (reason) return
    // If the user clears a date, also clear its time.
    if (value === null && this.editor.changesWhileTyping) this.editor.show(null)
    this.#shownValue = value
    this.replacedValue = this.#valueBefore
    this.emit('change', { value })
    this.replacedValue = undefined
  }

  /** The input that wasn't reported yet, and the value before it. */
  get enteredValues(): { before: unknown; after: unknown } | null {
    return this.#isTouched ? { before: this.#valueBefore, after: this.#enteredValue } : null
  }

  isValid(): boolean {
    return this.draft?.isRejected || !this.#hasInput || !this.getProblem()
  }

  /** Like `isValid`, but also checks untouched fields, in case a required value is missing. */
  validate(): boolean {
    const reason = this.getProblem()
    if (reason) this.draft = { value: this.editor.getValue(), reason }
    this.#updateError()
    return !reason
  }

  get #hasInput(): boolean {
    return this.#isTouched || !!this.draft
  }

  private getProblem(): string {
    if (this.editorOptions.isReadOnly) return ''
    const isMissing = this.#isRequired && !this.#note.textContent && this.editor.getValue() === null
    return this.editor.getProblem() || (isMissing ? texts.NLS_needed : '')
  }

  /** Shows errors in the input immediately, but a missing value only when the user is done. */
  #handleInput(): void {
    if (!this.#isTouched) this.#valueBefore = this.#enteredValue = this.#shownValue
    this.#isTouched = true
    this.#note.textContent = ''
    const value = this.editor.getValue()
    const reason = this.editor.getProblem()
    if (!reason || typeof value === 'string') this.#enteredValue = value
    this.draft = reason ? { value, reason } : undefined
    this.#updateError()
  }

  #updateError(): void {
    const { reason = '', isRejected, value } = this.draft ?? {}
    this.editor.inputNode.ariaInvalid = String(!!this.draft)
    const errorState = this.draft ? `${!!isRejected} ${reason}` : ''
    if (errorState === this.#errorState) return
    // While the user is pressing a button below, don't move it away from the pointer.
    if (document.querySelector(':active')) {
      setTimeout(() => this.destroyed || this.#updateError(), 50)
      return
    }
    this.#errorState = errorState
    this.#problem.replaceChildren()
    if (!this.draft) return
    const text = isRejected ? substitute({ reason }, texts.NLS_notSaved) : reason
    this.#problem.append(make('span', '', { textContent: text }))
    if (isRejected) this.#addButton(texts.NLS_tryAgain, () => this.#tryAgain())
    if (value !== this.#storedValue) this.#addButton(texts.NLS_putBack, () => this.#reset())
    // The message may be out of view, because it comes late and the window may be small.
    if (isRejected) this.#problem.scrollIntoView({ block: 'nearest' })
  }

  #addButton(textContent: string, onClick: () => void): void {
    const button = make('button', '', { type: 'button', textContent })
    button.addEventListener('click', ({ detail }) => {
      // For keyboard users, return to the field. After a tap, that would open a keyboard that covers the page.
      if (!detail) this.editor.focus()
      onClick()
    })
    this.#problem.append(' ', button)
  }

  #reset(): void {
    this.show(this.#storedValue)
    this.emit('reset', {})
  }

  #tryAgain(): void {
    this.#isTouched = true
    this.commit()
  }
}
