import '../../css/Legend.css'

export interface Row {
  symbol?: Element | null
  label?: string | HTMLElement | null
}

/** Symbols with their labels beside them. */
export function rowsTable(rows: Row[], alignRight: boolean): HTMLTableElement {
  const table = document.createElement('table')
  table.className = 'corvaneLegendLayer'
  // It puts things beside each other, and says nothing by it.
  table.role = 'presentation'
  for (const { symbol, label } of rows) {
    const cells = [labelCell(label)]
    if (symbol) cells[alignRight ? 'push' : 'unshift'](symbolCell(symbol))
    else cells[0]!.colSpan = 2
    table.insertRow().append(...cells)
  }
  return table
}

/** Names the rows that follow. */
export function subHeader(text: string): HTMLElement {
  const header = document.createElement('div')
  header.className = 'corvaneLegendSubHeader'
  header.textContent = text
  return header
}

function symbolCell(symbol: Element): HTMLTableCellElement {
  const cell = document.createElement('td')
  cell.className = 'corvaneLegendSymbol'
  cell.append(symbol)
  return cell
}

function labelCell(label: Row['label']): HTMLTableCellElement {
  const cell = document.createElement('td')
  cell.className = 'corvaneLegendLabel'
  cell.append(label ?? '')
  return cell
}
