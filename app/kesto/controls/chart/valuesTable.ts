import make from 'toolkit/make'
import { localizeNumber } from '../../utils/texts'
import type { ChartData } from './ChartData'
import othersText from './othersText'

/** Nobody listens to more; all others are there for the arrow keys. */
const most = 300

/** The values as a table, for those who don't see the drawing. */
export default function valuesTable({ label, categories, series }: ChartData): HTMLTableElement {
  const table = make('table')
  table.createCaption().textContent = label
  const row = (texts: string[], isHead = false) => {
    const line = table.insertRow()
    for (const [index, textContent] of texts.entries()) {
      // The first of a row names it; above those names stands nothing.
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
