/*
 * Provides the base for fields in which the user checks some of a list of values. A subclass
 * supplies the values through `setChoices`, and reads the checked ones from `selected`.
 */
import make from 'toolkit/make'
import analysis from '../../../nls/analysis'
import Field from './Field'

/** A list of checkboxes. */
export default abstract class CheckboxListField<Value> extends Field<string[]> {
  /**
   * Runs parallel to `#boxes`: the box at an index belongs to the value at the same index, so both
   * are always replaced together.
   */
  #values: Value[] = []
  #boxes: HTMLInputElement[] = []

  constructor(label: string) {
    super(label)
    this.makeGroup()
    this.inputs.classList.add('checks')
  }

  get selected(): Value[] {
    return this.#values.filter((_, index) => this.#boxes[index]!.checked)
  }

  /**
   * Creates all boxes anew, so earlier checks are lost and each box starts with `isChecked`.
   */
  protected setChoices(values: Value[], getName: (value: Value) => string, isChecked = false): void {
    this.#values = values
    this.#boxes = values.map(() => make('input', '', { type: 'checkbox', checked: isChecked }))
    const rows = values.map((value, index) => {
      const row = make('label')
      row.append(this.#boxes[index]!, getName(value))
      return row
    })
    this.inputs.replaceChildren(...rows)
  }

  protected override getProblem(): string {
    return this.isOptional || this.selected.length ? '' : analysis.analysisTools.form.noneChecked
  }
}
