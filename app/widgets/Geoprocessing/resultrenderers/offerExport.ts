import ExportChooser from 'kesto/controls/ExportChooser'
import exportUtils, { type DataSourceOptions } from 'kesto/exportUtils'
import type BaseResultRenderer from '../BaseResultRenderer'

/** Has a button offer the formats in which a result can be exported, where that is allowed. */
export default function offerExport(
  renderer: BaseResultRenderer,
  button: HTMLElement,
  source: DataSourceOptions,
): void {
  if (!renderer.config.showExportButton) return
  button.hidden = false
  const dataSource = exportUtils.createDataSource(source)
  const chooser = renderer.own(new ExportChooser({ dataSource })).placeAt(renderer)
  button.onclick = (event) => {
    event.preventDefault()
    event.stopPropagation()
    const { left, width, bottom } = button.getBoundingClientRect()
    chooser.show(left + width / 2, bottom)
  }
}
