/*
 * Edits a numeric value in a number box and checks it against limits that are fixed at
 * construction. FieldRow asks for the problem on each input, so the check also has to cope with
 * half-typed numbers.
 */
import NumberBox from 'toolkit/NumberBox'
import type Field from '../../layers/Field'
import { numberText } from '../../layers/fieldText'
import FieldEditor, { texts } from './FieldEditor'
import getLimitError, { type Limits } from './limits'

/** The range of a service's integer fields. */
const integerRanges: Record<string, Limits> = {
  corvaneFieldTypeSmallInteger: { minValue: -(2 ** 15), maxValue: 2 ** 15 - 1 },
  corvaneFieldTypeInteger: { minValue: -(2 ** 31), maxValue: 2 ** 31 - 1 },
}

export default class NumberEditor extends FieldEditor {
  #box: NumberBox
  inputNode: HTMLInputElement
  override readonly changesWhileTyping = true
  #isInteger: boolean
  #limits: Limits

  constructor({ type }: Field, limits?: Limits | null) {
    super()
    this.#isInteger = type in integerRanges
    // Limits passed in replace the type's range as a whole; the two aren't merged.
    this.#limits = limits ?? integerRanges[type] ?? {}
    const { minValue: min, maxValue: max } = this.#limits
    this.#box = this.own(new NumberBox({ min, max, step: this.#isInteger ? 1 : undefined })).placeAt(this)
    this.inputNode = this.#box.inputNode
    this.inputNode.classList.add('atiField')
  }

  getValue(): number | null {
    return this.#box.getValue() ?? null
  }

  show(value: unknown): boolean {
    // Number('') is 0, so an empty text must be recognized before the conversion.
    const isEmpty = value == null || value === ''
    const isNumber = !isEmpty && Number.isFinite(Number(value))
    this.#box.setValue(isNumber ? Number(value) : undefined)
    return isEmpty || isNumber
  }

  override getProblem(): string {
    const value = this.getValue()
    // Null with text left in the box means unreadable input. An empty box gives an empty string,
    // which is no problem here; FieldRow checks for missing values.
    if (value === null) return this.#box.value && texts.NLS_validationFlt
    if (this.#isInteger && !Number.isInteger(value)) return texts.NLS_validationInt
    return getLimitError(value, this.#limits, numberText)
  }
}
