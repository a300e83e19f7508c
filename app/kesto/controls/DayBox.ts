import toDateInputValue from 'toolkit/toDateInputValue'
import ValidationTextBox, { type TextBoxOptions } from 'toolkit/ValidationTextBox'

/** A date field. Its value is the start of the day in the user's time zone. */
export default class DayBox extends ValidationTextBox {
  constructor(options: Omit<TextBoxOptions, 'value'> = {}, node?: HTMLElement | null) {
    super(options, node)
    this.inputNode.type = 'date'
  }

  /** Undefined if no day is entered. */
  getValue(): Date | undefined {
    return this.value ? new Date(`${this.value}T00:00`) : undefined
  }

  setValue(day: Date | undefined): void {
    this.value = toDateInputValue(day)
  }

  /** The browser returns an empty value for an incomplete date, so check `badInput`, too. */
  override isValid(): boolean {
    return !this.inputNode.validity.badInput && super.isValid()
  }
}
