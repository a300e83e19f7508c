import { numberFormat } from 'toolkit/formats'
import make from 'toolkit/make'
import { substitute } from '../../../lang'
import analysis from '../../../nls/analysis'
import readNumbers from '../readNumbers'
import Field from './Field'

const texts = analysis.analysisTools.form

interface Options {
  value?: number
  /** How many there can be. */
  most?: number
  max?: number
  isWhole?: boolean
  isOptional?: boolean
  placeholder?: string
}

/** A number above 0, or several of them, as the page's language writes them. */
export default class NumbersField extends Field<number | number[]> {
  max: number
  #input = this.labelled(make('input', 'toolkit-input', { type: 'text', autocomplete: 'off' }))
  #isWhole: boolean
  #most: number

  constructor(label: string, options: Options = {}) {
    super(label)
    const { value, most = 1, placeholder = most > 1 ? texts.numbersHint : '' } = options
    this.isOptional = options.isOptional ?? false
    this.max = options.max ?? Number.POSITIVE_INFINITY
    this.#isWhole = options.isWhole ?? false
    this.#most = most
    // A phone's keys for numbers have no blank.
    if (most === 1) this.#input.inputMode = 'decimal'
    if (value !== undefined) this.#input.value = numberText(value)
    this.#input.placeholder = placeholder
    this.inputs.append(this.#input)
  }

  get values(): number[] {
    return readNumbers(this.#input.value)
  }

  read(): number | number[] | undefined {
    const { values } = this
    if (values.length) return this.#most > 1 ? values : values[0]
  }

  protected override problem(): string {
    const { values } = this
    const isOne = this.#most === 1
    if (!values.length) return this.isOptional ? '' : texts.numberMissing
    if (values.some(Number.isNaN) || (isOne && values.length > 1))
      return isOne ? texts.noNumber : texts.noNumbers
    if (values.length > this.#most) return substitute({ most: this.#most }, texts.tooManyNumbers)
    if (this.#isWhole && !values.every(Number.isInteger)) return texts.noWhole
    if (values.some((value) => value <= 0)) return texts.notPositive
    const isTooLarge = values.some((value) => value > this.max)
    return isTooLarge ? substitute({ max: numberText(this.max) }, texts.tooLarge) : ''
  }
}

export function numberText(value: number): string {
  return numberFormat({ maximumFractionDigits: 2 }).format(value)
}
