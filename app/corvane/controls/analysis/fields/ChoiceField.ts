import Field, { createOptions, createSelect } from './Field'

/** A list from which the user selects one value. */
export default class ChoiceField<Value extends string = string> extends Field<Value> {
  #select = this.connectInput(createSelect())

  /** `choices` has a label for each of the service's values. The first one is the default. */
  constructor(label: string, choices: Record<Value, string>) {
    super(label)
    this.inputs.append(this.#select)
    this.setChoices(choices)
  }

  get value(): Value {
    return this.#select.value as Value
  }

  set value(value: Value) {
    this.#select.value = value
    this.reportChange()
  }

  read(): Value {
    return this.value
  }

  /** Replaces the choices, and keeps the selected value if it is still one of them. */
  protected setChoices(choices: Record<string, string>): void {
    const { value } = this
    this.#select.replaceChildren(...createOptions(Object.entries(choices)))
    if (value in choices) this.#select.value = value
  }
}
