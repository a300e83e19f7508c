import isolateText from 'toolkit/isolateText'
import type { CodedValue } from '../../layers/Domain'
import type Field from '../../layers/Field'
import kindOf from '../../layers/fieldKinds'
import FieldEditor, { texts } from './FieldEditor'

const template = '<select class="toolkit-input atiField"></select>'

/** Selects one of a few values by name. */
export default class ChoiceEditor extends FieldEditor {
  inputNode = this.domNode as HTMLSelectElement
  #codes: (string | number)[]

  constructor({ type, nullable }: Field, values: readonly CodedValue[]) {
    super({ template })
    // Some services write numeric codes as text.
    const isNumber = kindOf(type) === 'number'
    this.#codes = values.map(({ code }) => (isNumber ? Number(code) : String(code)))
    const none = new Option(nullable ? texts.NLS_empty : texts.NLS_choose)
    none.disabled = !nullable
    this.inputNode.append(none, ...values.map(({ name }) => new Option(isolateText(name))))
  }

  getValue(): string | number | null {
    return this.#codes[this.inputNode.selectedIndex - 1] ?? null
  }

  show(value: unknown): boolean {
    const index = this.#codes.findIndex((code) => String(code) === String(value))
    this.inputNode.selectedIndex = index + 1
    return index >= 0 || value == null || value === ''
  }

  /** Selects no option at all, so that the user can still select "none". */
  override blank(): void {
    this.inputNode.selectedIndex = this.inputNode.options[0]!.disabled ? 0 : -1
  }
}
