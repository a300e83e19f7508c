import dayText from 'toolkit/dayText'
import ValidationTextBox, { type TextBoxOptions } from 'toolkit/ValidationTextBox'

/** A box for a day, which it gives and takes as the day's start in the user's own time. */
export default class DayBox extends ValidationTextBox {
  constructor(options: Omit<TextBoxOptions, 'value'> = {}, node?: HTMLElement | null) {
    super(options, node)
    this.inputNode.type = 'date'
  }

  /** Undefined where there is no day. */
  getValue(): Date | undefined {
    return this.value ? new Date(`${this.value}T00:00`) : undefined
  }

  setValue(day: Date | undefined): void {
    this.value = dayText(day)
  }

  /** The browser gives no text for a day that isn't whole. */
  override isValid(): boolean {
    return !this.inputNode.validity.badInput && super.isValid()
  }
}
