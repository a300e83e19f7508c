import type Field from '../../layers/Field'
import { numberText } from '../../layers/fieldText'
import FieldEditor, { texts } from './FieldEditor'
import beyond, { type Limits } from './limits'

const template = '<input type="number" step="any" class="toolkit-input atiField" autocomplete="off">'

/** What a service's whole numbers can hold. */
const wholes: Record<string, Limits> = {
  corvaneFieldTypeSmallInteger: { minValue: -(2 ** 15), maxValue: 2 ** 15 - 1 },
  corvaneFieldTypeInteger: { minValue: -(2 ** 31), maxValue: 2 ** 31 - 1 },
}

export default class NumberEditor extends FieldEditor {
  inputNode = this.domNode as HTMLInputElement
  override readonly changesOften = true
  #isWhole: boolean
  #limits: Limits

  constructor({ type }: Field, limits?: Limits | null) {
    super({ template })
    this.#isWhole = type in wholes
    this.#limits = limits ?? wholes[type] ?? {}
    // Who scrolls on with the pointer over the field doesn't mean its number.
    this.listen(this.inputNode, 'wheel', () => this.inputNode.blur(), { passive: true })
  }

  getValue(): number | null {
    const { value } = this.inputNode
    return value === '' ? null : Number(value)
  }

  show(value: unknown): boolean {
    const isEmpty = value == null || value === ''
    const isNumber = !isEmpty && Number.isFinite(Number(value))
    this.inputNode.value = isNumber ? String(Number(value)) : ''
    return isEmpty || isNumber
  }

  override getProblem(): string {
    const value = this.getValue()
    // The browser gives no text for what isn't a number as a whole.
    if (this.inputNode.validity.badInput) return texts.NLS_validationFlt
    if (value === null) return ''
    if (this.#isWhole && !Number.isInteger(value)) return texts.NLS_validationInt
    return beyond(value, this.#limits, numberText)
  }
}
