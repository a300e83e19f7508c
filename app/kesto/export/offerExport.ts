import type Control from 'toolkit/Control'
import ExportChooser from '../controls/ExportChooser'
import exportUtils, { type DataSourceOptions } from '../exportUtils'

/** Makes a button show the formats that data can be exported in. */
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
