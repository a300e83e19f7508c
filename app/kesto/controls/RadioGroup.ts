import Evented from 'toolkit/Evented'
import type RadioBtn from './RadioBtn'

/** Treats radio buttons as one field. Its value is that of the selected button, or empty. */
export default class RadioGroup<Value extends string = string> extends Evented<{
  change: { value: string }
}> {
  #value = ''

  constructor(private buttons: Map<Value, RadioBtn>) {
    super()
  }

  get value(): string {
    return this.#value
  }

  /** A value without a button is kept, and no button is selected. */
  set value(value: string) {
    for (const [name, button] of this.buttons) {
      if (name !== value) button.uncheck(false)
      else if (!button.checked) button.check()
    }
    if (value === this.#value) return
    this.#value = value
    this.emit('change', { value })
  }
}
