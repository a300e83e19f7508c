/*
 * Wraps a single checkbox as a form field whose value is the state of the box itself, so no copy
 * has to be kept in step.
 */
import make from 'toolkit/make'
import Field from './Field'

/** A checkbox. */
export default class CheckboxField extends Field<boolean> {
  /**
   * Initialized as soon as `super` returns, so the rest of the constructor can use it.
   */
  #box = this.connectInput(make('input', '', { type: 'checkbox' }))

  constructor(label: string, isChecked = false) {
    super(label)
    this.domNode.classList.add('check')
    this.#box.checked = isChecked
    this.inputs.append(this.#box)
  }

  get value(): boolean {
    return this.#box.checked
  }

  read(): boolean {
    return this.value
  }
}
