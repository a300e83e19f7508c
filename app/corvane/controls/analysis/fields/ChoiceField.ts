import Field, { optionsOf, select } from './Field'

/** One of a few answers. */
export default class ChoiceField<Value extends string = string> extends Field<Value> {
  #select = this.labelled(select())

  /** What people read, by what the service calls it; the first is the usual one. */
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

  /** Keeps the answer if it is still one. */
  protected offer(choices: Record<string, string>): void {
    const { value } = this
    this.#select.replaceChildren(...optionsOf(Object.entries(choices)))
    if (value in choices) this.#select.value = value
  }
}
