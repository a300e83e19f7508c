import Field, { optionsOf, select } from './Field'

/** A list from which the user selects one value. */
export default class ChoiceField<Value extends string = string> extends Field<Value> {
  #select = this.labelled(select())

  /** `choices` has a label for each of the service's values. The first one is the default. */
  constructor(label: string, choices: Record<Value, string>) {
    super(label)
    this.inputs.append(this.#select)
    this.offer(choices)
  }

  get value(): Value {
    return this.#select.value as Value
  }

  set value(value: Value) {
    this.#select.value = value
    this.changed()
  }

  read(): Value {
    return this.value
  }

  /** Replaces the choices, and keeps the selected value if it is still one of them. */
  protected offer(choices: Record<string, string>): void {
    const { value } = this
    this.#select.replaceChildren(...optionsOf(Object.entries(choices)))
    if (value in choices) this.#select.value = value
  }
}
