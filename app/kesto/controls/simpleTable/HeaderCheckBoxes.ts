import type CheckBox from '../CheckBox'
import { getCheckBox } from './cells'
import type { SimpleTableField } from './fields'
import type RowList from './RowList'

/** The check boxes in the headings. Each one controls all boxes in its column. */
export default class HeaderCheckBoxes {
  #columns = new Map<SimpleTableField, { head: CheckBox; index: number }>()
  #stale = new Set<SimpleTableField>()

  constructor(private rows: RowList) {}

  add(field: SimpleTableField, head: CheckBox, index: number): void {
    this.#columns.set(field, { head, index })
  }

  /** Sets all boxes in a column to the state of its heading. */
  applyToColumn(field: SimpleTableField): void {
    const { head, index } = this.#columns.get(field)!
    for (const box of this.getBoxes(index)) {
      if (head.getValue()) box.check()
      else box.uncheck()
    }
    this.update(field)
  }

  /**
   * Updates headings: a heading is checked if all enabled boxes in its column are. However many boxes change together,
   * each column is evaluated only once.
   */
  update(changedField?: SimpleTableField): void {
    const isScheduled = this.#stale.size > 0
    for (const field of changedField ? [changedField] : this.#columns.keys()) this.#stale.add(field)
    if (isScheduled || !this.#stale.size) return
    setTimeout(() => {
      for (const field of this.#stale) {
        const { head, index } = this.#columns.get(field)!
        const boxes = this.getBoxes(index).filter((box) => box.getStatus())
        head.setValue(boxes.length > 0 && boxes.every((box) => box.getValue()))
      }
      this.#stale.clear()
    })
  }

  private getBoxes(index: number): CheckBox[] {
    return this.rows.all().map((row) => getCheckBox(row.cells[index]!)!)
  }
}
