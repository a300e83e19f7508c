import type SimpleTable from 'kesto/controls/SimpleTable'
import type Control from 'toolkit/Control'

/** Shows the editor of the table's selected row, and hides those of the others. */
export default function showSelected<Editor extends Control>(table: SimpleTable<Editor>): void {
  table.on('row-select', (selected) => {
    for (const row of table.getRows()) table.entryOf(row)!.domNode.hidden = row !== selected
  })
}
