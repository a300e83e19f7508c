import type CheckBox from '../CheckBox'
import { boxOf } from './cells'
import type { SimpleTableField } from './fields'
import type RowList from './RowList'

/** The check boxes in the headings. Each one controls all boxes in its column. */
export default class HeadBoxes {
  #columns = new Map<SimpleTableField, { head: CheckBox; index: number }>()
  #stale = new Set<SimpleTableField>()

  constructor(private rows: RowList) {}

  add(field: SimpleTableField, head: CheckBox, index: number): void {
    this.#columns.set(field, { head, index })
  }

  /** Sets all boxes in a column to the state of its heading. */
  spread(field: SimpleTableField): void {
    const { head, index } = this.#columns.get(field)!
    for (const box of this.boxes(index)) {
      if (head.getValue()) box.check()
      else box.uncheck()
    }
    this.follow(field)
  }

  /**
   * Updates headings: a heading is checked if all enabled boxes in its column are. However many boxes change together,
   * each column is only checked once.
   */
  follow(only?: SimpleTableField): void {
    const isWaiting = this.#stale.size > 0
    for (const field of only ? [only] : this.#columns.keys()) this.#stale.add(field)
    if (isWaiting || !this.#stale.size) return
    setTimeout(() => {
      for (const field of this.#stale) {
        const { head, index } = this.#columns.get(field)!
        const boxes = this.boxes(index).filter((box) => box.getStatus())
        head.setValue(boxes.length > 0 && boxes.every((box) => box.getValue()))
      }
      this.#stale.clear()
    })
  }

  private boxes(index: number): CheckBox[] {
    return this.rows.all().map((row) => boxOf(row.cells[index]!)!)
  }
}
