import { isAmbiguous, readNumber, writeNumber } from './numbers'
import ValidationTextBox, { type TextBoxOptions } from './ValidationTextBox'

export interface NumberBoxOptions extends Omit<TextBoxOptions, 'value'> {
  value?: number
  min?: number
  max?: number
  /** What the arrow keys add. If it is a whole number, the box only accepts whole numbers. */
  step?: number
  /** The maximum number of decimals shown. */
  places?: number
  /** Replaces invalid input with the nearest valid number, or with the last one if there is none. */
  autoCorrect?: boolean
  /** The earlier name of `autoCorrect`, which copies of our widgets may still use. */
  yields?: boolean
}

/**
 * A text box for numbers. It reads them in the notation of the page's language, not the browser's. If a number can be
 * read in two ways, the box shows how it was understood.
 */
export default class NumberBox extends ValidationTextBox {
  #options: NumberBoxOptions
  /** The last text written to the box, and its number. Hidden decimals are kept until the user edits the text. */
  #last: { text: string; number?: number } = { text: '' }

  constructor({ value, ...options }: NumberBoxOptions = {}, node?: HTMLElement | string | null) {
    super({ trim: true, ...options }, node)
    this.#options = { autoCorrect: options.yields, ...options }
    const { min = Number.NEGATIVE_INFINITY } = options
    this.inputNode.classList.add('toolkit-number')
    this.inputNode.dir = 'ltr'
    // The numeric keyboard of iPhones has no minus sign.
    const signedMode = /iPhone/.test(navigator.userAgent) ? 'text' : 'numeric'
    this.inputNode.inputMode = min < 0 ? signedMode : this.#isWhole ? 'numeric' : 'decimal'
    this.listen(this.inputNode, 'keydown', (event) => this.#step(event))
    this.setValue(value)
  }

  get #isWhole(): boolean {
    return Number.isInteger(this.#options.step)
  }

  /** Undefined if the box contains no number. */
  getValue(): number | undefined {
    const { value } = this
    const { autoCorrect } = this.#options
    const number = this.#read(value)
    if (Number.isNaN(number)) return autoCorrect ? this.#last.number : undefined
    return autoCorrect && value !== this.#last.text ? this.#toValidNumber(number) : number
  }

  setValue(number: number | undefined): void {
    this.#show(number)
    this.reportChange()
  }

  protected override accepts(value: string): boolean {
    const number = this.#read(value)
    const isInRange = this.#options.autoCorrect || number === this.#toValidNumber(number)
    return !Number.isNaN(number) && isInRange && super.accepts(String(number))
  }

  protected override getNote(): string {
    const { value } = this
    const number = this.getValue()
    if (!value || number === undefined || value === this.#last.text) return ''
    if (number === this.#read(value) && !isAmbiguous(value)) return ''
    // With four decimals, the decimal separator can't be mistaken for a thousands separator.
    return `= ${writeNumber(number, Number.isInteger(number) ? {} : { minimumFractionDigits: 4 })}`
  }

  protected override handleInput(): void {
    // Remember the last number typed, in case the user empties the box.
    if (this.#options.autoCorrect && !Number.isNaN(this.#read(this.value)))
      this.#last = { text: '', number: this.getValue() }
    super.handleInput()
    // Report letters at once, because more typing can't turn them into a number.
    if (/\p{L}/u.test(this.value)) this.validate()
  }

  protected override reportChange(): void {
    const number = this.getValue()
    if (number !== undefined) this.#show(number)
    super.reportChange()
  }

  #show(number: number | undefined): void {
    const { places = 20 } = this.#options
    const text = number === undefined ? '' : writeNumber(number, { maximumFractionDigits: places })
    this.#last = { text, number }
    this.inputNode.value = text
  }

  #read(text: string): number {
    if (text && text === this.#last.text) return this.#last.number!
    // If only whole numbers are valid, "25.000" means 25000. If the minimum is 100, "1,250" means 1250.
    const number = readNumber(text, this.#isWhole)
    return number < (this.#options.min ?? number) ? readNumber(text, true) : number
  }

  #toValidNumber(number: number): number {
    const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY } = this.#options
    return Math.min(max, Math.max(min, this.#isWhole ? Math.trunc(number) : number))
  }

  #step(event: KeyboardEvent): void {
    const direction = { ArrowUp: 1, ArrowDown: -1 }[event.key]
    if (!direction || event.altKey || event.ctrlKey || event.metaKey) return
    event.preventDefault()
    const next = (this.getValue() ?? 0) + direction * (this.#options.step ?? 1)
    this.#show(this.#toValidNumber(Number(next.toPrecision(15))))
    for (const type of ['input', 'change']) this.inputNode.dispatchEvent(new Event(type, { bubbles: true }))
  }
}
