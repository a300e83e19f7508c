import { numberFormat } from 'toolkit/formats'
import make from 'toolkit/make'
import NumberBox from 'toolkit/NumberBox'
import { readNumber, readNumbers, writeNumber } from 'toolkit/numbers'
import { substitute } from '../../../lang'
import analysis from '../../../nls/analysis'
import Field from './Field'

const texts = analysis.analysisTools.form

interface Options {
  value?: number
  /** The maximum number of values. */
  maxCount?: number
  max?: number
  isInteger?: boolean
  isOptional?: boolean
  placeholder?: string
}

/** One or more positive numbers, in the format of the page's language. */
export default class NumbersField extends Field<number | number[]> {
  max: number
  #input: HTMLInputElement
  #isInteger: boolean
  #maxCount: number

  constructor(label: string, options: Options = {}) {
    super(label)
    const { value, maxCount = 1, placeholder = maxCount > 1 ? texts.numbersHint : '' } = options
    this.isOptional = options.isOptional ?? false
    this.max = options.max ?? Number.POSITIVE_INFINITY
    this.#isInteger = options.isInteger ?? false
    this.#maxCount = maxCount
    if (maxCount === 1) {
      const step = this.#isInteger ? 1 : undefined
      this.#input = this.own(new NumberBox({ min: 0, step, value })).placeAt(this.inputs).inputNode
    } else {
      this.#input = make('input', 'toolkit-input', { type: 'text', autocomplete: 'off' })
      if (value !== undefined) this.#input.value = writeNumber(value)
      this.listen(this.#input, 'change', () => this.#normalizeInput())
      this.inputs.append(this.#input)
    }
    this.connectInput(this.#input).placeholder = placeholder
  }

  get values(): number[] {
    const { value } = this.#input
    if (this.#maxCount > 1) return readNumbers(value)
    return value.trim() ? [readNumber(value)] : []
  }

  read(): number | number[] | undefined {
    const { values } = this
    if (values.length) return this.#maxCount > 1 ? values : values[0]
  }

  protected override getProblem(): string {
    const { values } = this
    const isSingle = this.#maxCount === 1
    if (!values.length) return this.isOptional ? '' : texts.numberMissing
    if (values.some(Number.isNaN)) return isSingle ? texts.noNumber : texts.noNumbers
    if (values.length > this.#maxCount) return substitute({ most: this.#maxCount }, texts.tooManyNumbers)
    if (this.#isInteger && !values.every(Number.isInteger)) return texts.noWhole
    if (values.some((value) => value <= 0)) return texts.notPositive
    const isTooLarge = values.some((value) => value > this.max)
    return isTooLarge ? substitute({ max: formatNumber(this.max) }, texts.tooLarge) : ''
  }

  /** Shows how the input was understood, because spaces can separate numbers or thousands. */
  #normalizeInput(): void {
    const { values } = this
    if (!values.some(Number.isNaN)) this.#input.value = values.map((value) => writeNumber(value)).join('; ')
  }
}

export function formatNumber(value: number): string {
  return numberFormat({ maximumFractionDigits: 2 }).format(value)
}
