import make from 'toolkit/make'
import { localizeNumber } from '../../utils/texts'
import type { ChartData } from './ChartData'
import othersText from './othersText'

/** The maximum number of rows. Nobody listens to a longer table, and the arrow keys reach all values. */
const most = 300

/** The values as a table for screen readers. */
export default function valuesTable({ label, categories, series }: ChartData): HTMLTableElement {
  const table = make('table')
  table.createCaption().textContent = label
  const row = (texts: string[], isHead = false) => {
    const line = table.insertRow()
    for (const [index, textContent] of texts.entries()) {
      // The first cell of a row is its heading. In the first row, it is empty, and all others are headings.
      const isName = isHead ? index > 0 : index === 0
      const scope = isHead ? 'col' : 'row'
      line.append(isName ? make('th', '', { textContent, scope }) : make('td', '', { textContent }))
    }
  }
  row(['', ...series.map(({ name }) => name)], true)
  for (const [index, category] of categories.slice(0, most).entries())
    row([category, ...series.map(({ values }) => localizeNumber(values[index]) ?? '')])
  if (categories.length > most) row([othersText(categories.length - most)])
  return table
}
