import ValidationTextBox, { type TextBoxOptions } from 'toolkit/ValidationTextBox'

export interface NumberBoxOptions extends Omit<TextBoxOptions, 'value'> {
  value?: number
  min?: number
  max?: number
  /** What the arrow keys go on by; without it, fractions are as good as whole numbers. */
  step?: number
}

/** A text box for a number, which it gives and takes as one. */
export default class NumberBox extends ValidationTextBox {
  constructor({ value, min, max, step, ...options }: NumberBoxOptions = {}, node?: HTMLElement | null) {
    super(options, node)
    const { inputNode } = this
    inputNode.type = 'number'
    inputNode.min = String(min ?? '')
    inputNode.max = String(max ?? '')
    inputNode.step = String(step ?? 'any')
    this.setValue(value)
  }

  /** Undefined where there is no number. */
  getValue(): number | undefined {
    return this.value === '' ? undefined : Number(this.value)
  }

  setValue(value: number | undefined): void {
    this.value = value === undefined ? '' : String(value)
  }

  /** The browser gives no text for what isn't a number. */
  override isValid(): boolean {
    return !this.inputNode.validity.badInput && super.isValid()
  }

  protected override accepts(value: string): boolean {
    const { rangeUnderflow, rangeOverflow } = this.inputNode.validity
    return !rangeUnderflow && !rangeOverflow && super.accepts(value)
  }
}
