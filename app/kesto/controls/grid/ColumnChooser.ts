import make from 'toolkit/make'
import CheckBox from '../CheckBox'
import TooltipDialog from '../TooltipDialog'
import type { GridColumn } from './GridColumn'

/** Lists the columns that can be shown or hidden. The last visible one can't be hidden. */
export default class ColumnChooser extends TooltipDialog {
  constructor(columns: GridColumn[], onChange: () => void) {
    const label = kestoNls.grid.columns
    super({ label })
    const hideable = columns.filter(({ unhidable }) => !unhidable)
    const boxes = hideable.map((column) => {
      const { hidden } = column
      const onBoxChange = (checked: boolean) => {
        if (checked === !column.hidden) return
        column.hidden = !checked
        protectLastColumn()
        onChange()
      }
      return new CheckBox({ text: column.label, checked: !hidden, onChange: onBoxChange })
    })
    const protectLastColumn = () => {
      const checked = boxes.filter((box) => box.checked)
      for (const box of boxes) box.setStatus(checked.length > 1 || !box.checked)
    }
    protectLastColumn()
    const list = make('div', 'kesto-column-chooser')
    list.append(make('h3', '', { textContent: label }), ...boxes.map((box) => this.own(box).domNode))
    this.containerNode.append(list)
  }
}
