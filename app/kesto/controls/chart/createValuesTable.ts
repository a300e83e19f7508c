import make from 'toolkit/make'
import { localizeNumber } from '../../utils/texts'
import type { ChartData } from './ChartData'
import formatOthers from './formatOthers'

/** No one listens to a longer table. In the chart, screen reader users can reach all values with the arrow keys. */
const maxRows = 300

/** The values as a table for screen readers. */
export default function createValuesTable({ label, categories, series }: ChartData): HTMLTableElement {
  const table = make('table')
  table.createCaption().textContent = label
  const addRow = (texts: string[], isHeaderRow = false) => {
    const tableRow = table.insertRow()
    for (const [index, textContent] of texts.entries()) {
      // The first cell of a row is its heading. In the first row, it is empty, and all others are headings.
      const isHeading = isHeaderRow ? index > 0 : index === 0
      const scope = isHeaderRow ? 'col' : 'row'
      tableRow.append(isHeading ? make('th', '', { textContent, scope }) : make('td', '', { textContent }))
    }
  }
  addRow(['', ...series.map(({ name }) => name)], true)
  for (const [index, category] of categories.slice(0, maxRows).entries())
    addRow([category, ...series.map(({ values }) => localizeNumber(values[index]) ?? '')])
  if (categories.length > maxRows) addRow([formatOthers(categories.length - maxRows)])
  return table
}
