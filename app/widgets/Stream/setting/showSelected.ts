import type SimpleTable from 'kesto/controls/SimpleTable'
import type Control from 'toolkit/Control'

/** Of the editors that a table's rows stand for, shows that of the selected row. */
export default function showSelected<Editor extends Control>(table: SimpleTable<Editor>): void {
  table.on('row-select', (selected) => {
    for (const row of table.getRows()) table.entryOf(row)!.domNode.hidden = row !== selected
  })
}
