import type Control from 'toolkit/Control'
import ExportChooser from '../controls/ExportChooser'
import exportUtils, { type DataSourceOptions } from '../exportUtils'

/** Has a button of a control offer the formats in which something can be exported. */
export default function offerExport(owner: Control, button: HTMLElement, source: DataSourceOptions): void {
  const dataSource = exportUtils.createDataSource(source)
  const chooser = owner.own(new ExportChooser({ dataSource })).placeAt(owner)
  button.onclick = (event) => {
    event.preventDefault()
    event.stopPropagation()
    const { left, width, bottom } = button.getBoundingClientRect()
    chooser.show(left + width / 2, bottom)
  }
}
