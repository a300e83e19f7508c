import Evented from 'toolkit/Evented'
import type RadioBtn from './RadioBtn'

/** Radio buttons as one field: its value is that of the button chosen, or empty. */
export default class Choice<Value extends string = string> extends Evented<{ change: { value: string } }> {
  #value = ''

  constructor(private buttons: Map<Value, RadioBtn>) {
    super()
  }

  get value(): string {
    return this.#value
  }

  /** A value that no button stands for is kept, and none is marked. */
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
