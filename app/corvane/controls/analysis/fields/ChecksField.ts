/*
 * Serves as a base for fields that let the user check several values. `offer` builds the rows, and
 * `chosen` finds the checked values by position.
 */
import make from 'toolkit/make'
import analysis from '../../../nls/analysis'
import Field from './Field'

/** A list of checkboxes. */
export default abstract class ChecksField<Value> extends Field<string[]> {
  #values: Value[] = []
  #boxes: HTMLInputElement[] = []

  constructor(label: string) {
    super(label)
    this.group()
    this.inputs.classList.add('checks')
  }

  get chosen(): Value[] {
    // With the values A, B and C and the first and last boxes checked, this gives A and C, in the
    // order in which they were offered.
    return this.#values.filter((_, index) => this.#boxes[index]!.checked)
  }

  protected offer(values: Value[], nameOf: (value: Value) => string, isChecked = false): void {
    this.#values = values
    this.#boxes = values.map(() => make('input', '', { type: 'checkbox', checked: isChecked }))
    const rows = values.map((value, index) => {
      // The box is inside its label, so clicking the name toggles it without an `id`.
      const row = make('label')
      row.append(this.#boxes[index]!, nameOf(value))
      return row
    })
    this.inputs.replaceChildren(...rows)
  }

  protected override problem(): string {
    // An empty list of checks is a problem only if the field is required.
    return this.isOptional || this.chosen.length ? '' : analysis.analysisTools.form.noneChecked
  }
}
