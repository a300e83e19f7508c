import make from 'toolkit/make'
import '../../css/Legend.css'

export interface Row {
  symbol?: Element | null
  label?: string | HTMLElement | null
}

/** Symbols with their labels beside them. */
export function createRowsTable(rows: Row[], alignRight: boolean): HTMLTableElement {
  // The table is only for layout, so screen readers should ignore its structure.
  const table = make('table', 'corvaneLegendLayer', { role: 'presentation' })
  for (const { symbol, label } of rows) {
    const cells = [createCell('corvaneLegendLabel', label ?? '')]
    if (symbol) cells[alignRight ? 'push' : 'unshift'](createCell('corvaneLegendSymbol', symbol))
    else cells[0]!.colSpan = 2
    table.insertRow().append(...cells)
  }
  return table
}

/** A title for the rows that follow. */
export function createSubheader(text: string): HTMLElement {
  return make('div', 'corvaneLegendSubHeader', { textContent: text })
}

function createCell(className: string, content: Element | string): HTMLTableCellElement {
  const cell = make('td', className)
  cell.append(content)
  return cell
}
