import Control from 'toolkit/Control'
import make from 'toolkit/make'
import { substitute } from '../../lang'
import fieldText from '../../layers/fieldText'
import type FieldEditor from './FieldEditor'
import { texts } from './FieldEditor'
import type { FieldInfo } from './layerInfos'
import makeEditor, { type Conditions } from './makeEditor'

/** What was entered and isn't saved: it can't be taken, or the service refused it. */
export interface Draft {
  value: unknown
  reason: string
  isRefused?: boolean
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

/** Milliseconds without a further change that tell that the user is done. */
const pause = 1000
let rows = 0

/** A field's label and editor, and beside it in words what is wrong. "change" comes with what can be taken. */
export default class FieldRow extends Control<{ change: { value: unknown }; 'put-back': object }> {
  editor: FieldEditor
  draft: Draft | undefined
  #stored: unknown = null
  /** While a change is told: what stood there when somebody began it. */
  replaced: unknown
  #shown: unknown = null
  #begun: unknown = null
  /** What was entered last that can be kept: half a number can't. */
  #typed: unknown = null
  #isTouched = false
  #isRequired: boolean
  #timer = 0
  #told = ''
  #note = this.attached('note')
  #problem = this.attached('problem')

  constructor(
    readonly info: FieldInfo,
    readonly conditions: Conditions,
  ) {
    super({ template })
    const { field, label, tooltip } = info
    const editor = this.own(makeEditor(info, conditions))
    this.editor = editor
    this.#isRequired = !field!.nullable && !conditions.isReadOnly
    editor.placeAt(this.attached('editor'))

    const labelNode = this.attached<HTMLLabelElement>('label')
    const { inputNode, domNode } = editor
    const id = `atiField_${++rows}`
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

    this.listen(domNode, 'input', () => this.#follow())
    this.listen(domNode, 'change', () => {
      clearTimeout(this.#timer)
      if (editor.changesOften) this.#timer = window.setTimeout(() => this.commit(), pause)
      else this.commit()
    })
    this.listen(domNode, 'focusout', ({ relatedTarget }) => {
      if (!domNode.contains(relatedTarget as Node | null)) this.commit()
    })
    this.own({ remove: () => clearTimeout(this.#timer) })
  }

  /** Shows what the feature has, or what was entered for it before. */
  show(stored: unknown, draft?: Draft): void {
    clearTimeout(this.#timer)
    this.#isTouched = false
    this.#stored = this.#shown = stored
    this.draft = draft
    const isShown = this.editor.show(draft ? draft.value : stored) && (draft || !this.editor.getProblem())
    if (!isShown) this.editor.blank()
    const field = this.info.field!
    const value = fieldText({ [field.name]: stored }, field.name, { fields: [field] })
    this.#note.textContent = isShown ? '' : substitute({ value }, texts.NLS_errorInvalid)
    this.#tell()
  }

  /** Follows the feature, but takes nothing away that the user entered. */
  refresh(stored: unknown): void {
    const isUnsaved = this.draft && this.draft.value !== stored
    if (this.#isTouched || isUnsaved) this.#stored = stored
    else if (this.draft || stored !== this.#stored || stored !== this.editor.getValue()) this.show(stored)
  }

  /** The user is told, unless they are at the next value already. */
  refuse(stored: unknown, draft: Draft): void {
    if (this.#isTouched) this.#stored = stored
    else this.show(stored, draft)
  }

  /** Reports what was entered, if it can be taken. */
  commit(): void {
    clearTimeout(this.#timer)
    if (!this.#isTouched) return
    const value = this.editor.getValue()
    const reason = this.getProblem()
    this.draft = reason ? { value, reason } : undefined
    this.#isTouched = !!reason
    this.#tell()
    if (reason) return
    // The time that a date has left goes with it.
    if (value === null && this.editor.changesOften) this.editor.show(null)
    this.#shown = value
    this.replaced = this.#begun
    this.emit('change', { value })
    this.replaced = undefined
  }

  /** What stands there and isn't reported yet, and what stood there before. */
  get entered(): { before: unknown; after: unknown } | null {
    return this.#isTouched ? { before: this.#begun, after: this.#typed } : null
  }

  isValid(): boolean {
    return this.draft?.isRefused || !this.#isEntered || !this.getProblem()
  }

  /** The same also for what nobody touched: what is needed has to be there. */
  validate(): boolean {
    const reason = this.getProblem()
    if (reason) this.draft = { value: this.editor.getValue(), reason }
    this.#tell()
    return !reason
  }

  get #isEntered(): boolean {
    return this.#isTouched || !!this.draft
  }

  private getProblem(): string {
    if (this.conditions.isReadOnly) return ''
    const isMissing = this.#isRequired && !this.#note.textContent && this.editor.getValue() === null
    return this.editor.getProblem() || (isMissing ? texts.NLS_needed : '')
  }

  /** What can't be taken is told at once; that something is missing only when the user is done. */
  #follow(): void {
    if (!this.#isTouched) this.#begun = this.#typed = this.#shown
    this.#isTouched = true
    this.#note.textContent = ''
    const value = this.editor.getValue()
    const reason = this.editor.getProblem()
    if (!reason || typeof value === 'string') this.#typed = value
    this.draft = reason ? { value, reason } : undefined
    this.#tell()
  }

  #tell(): void {
    const { reason = '', isRefused, value } = this.draft ?? {}
    this.editor.inputNode.ariaInvalid = String(!!this.draft)
    const told = this.draft ? `${!!isRefused} ${reason}` : ''
    if (told === this.#told) return
    // What is being pressed below doesn't move from under the pointer.
    if (document.querySelector(':active')) {
      setTimeout(() => this.destroyed || this.#tell(), 50)
      return
    }
    this.#told = told
    this.#problem.replaceChildren()
    if (!this.draft) return
    const text = isRefused ? substitute({ reason }, texts.NLS_notSaved) : reason
    this.#problem.append(make('span', '', { textContent: text }))
    if (isRefused) this.#offer(texts.NLS_tryAgain, () => this.#tryAgain())
    if (value !== this.#stored) this.#offer(texts.NLS_putBack, () => this.#putBack())
    // Its window may be small, and the service takes its time to refuse something.
    if (isRefused) this.#problem.scrollIntoView({ block: 'nearest' })
  }

  #offer(textContent: string, act: () => void): void {
    const button = make('button', '', { type: 'button', textContent })
    button.addEventListener('click', ({ detail }) => {
      // The keyboard goes on at the field; after a tap it would only cover the page.
      if (!detail) this.editor.focus()
      act()
    })
    this.#problem.append(' ', button)
  }

  #putBack(): void {
    this.show(this.#stored)
    this.emit('put-back', {})
  }

  #tryAgain(): void {
    this.#isTouched = true
    this.commit()
  }
}
