import type MapSymbol from 'corvane/symbols/MapSymbol'
import Control from 'toolkit/Control'
import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import symbolUtils, { hasImage, previewSize } from '../../symbolUtils'

/** The data of a row in either table. */
export interface SymbolRowData {
  symbol: MapSymbol | null
  label: string
}

export type SymbolRow<T> = HTMLTableRowElement & T

interface RowOptions<T> {
  className: string
  /** The class of the cell with the text. */
  cellName: string
  textOf: (row: T) => string
}

/** The rows of a table of symbols. Clicking a row selects it, and clicking its icon deletes it. */
export default class SymbolRows<T extends SymbolRowData> extends Control<{
  /** Passes the selected row, or null. */
  select: [row: SymbolRow<T> | null]
  /** Fires after rows were added or removed. */
  rows: object
}> {
  selected: SymbolRow<T> | null = null

  constructor(
    private options: RowOptions<T>,
    node: HTMLElement,
  ) {
    super({ template: '<tbody></tbody>' }, node)
  }

  get rows(): SymbolRow<T>[] {
    return [...this.domNode.children] as SymbolRow<T>[]
  }

  add(data: T): SymbolRow<T> {
    const { className, cellName } = this.options
    const row = Object.assign(make('tr', className, { tabIndex: 0 }), data)
    const ariaLabel = kestoNls.rendererChooser.delete
    const deleteButton = make('button', 'delete-div', { type: 'button', ariaLabel })
    deleteButton.append(make('span', 'kesto-icon kesto-icon-delete'))
    row.append(
      makeCell('symbol-td', make('div', 'symbol-div')),
      makeCell(cellName, make('div', 'label-div')),
      makeCell('delete-td', deleteButton),
    )
    row.addEventListener('click', () => this.select(row))
    row.addEventListener('keydown', (event) => {
      if (event.target !== row || !['Enter', ' '].includes(event.key)) return
      event.preventDefault()
      this.select(row)
    })
    deleteButton.addEventListener('click', (event) => {
      event.stopPropagation()
      if (!isSecondClick(event)) this.remove(row)
    })
    this.domNode.append(row)
    this.show(row)
    this.updateStripes()
    this.emit('rows', {})
    return row
  }

  select(row: SymbolRow<T> | null): void {
    for (const other of this.rows) {
      other.classList.toggle('selected', other === row)
      other.ariaCurrent = String(other === row)
    }
    this.selected = row
    this.emit('select', row)
  }

  /** Updates the symbol and text of a row. */
  show(row: SymbolRow<T>): void {
    const text = this.options.textOf(row)
    row.ariaLabel = text
    row.querySelector('.label-div')!.textContent = text
    _drawSymbolPreview(row.querySelector('.symbol-div')!, row.symbol)
  }

  clear(): void {
    if (this.selected) this.select(null)
    this.domNode.replaceChildren()
    this.emit('rows', {})
  }

  private remove(row: SymbolRow<T>): void {
    if (row === this.selected) this.select(null)
    const next = (row.nextElementSibling ?? row.previousElementSibling) as HTMLElement | null
    row.remove()
    next?.focus()
    this.updateStripes()
    this.emit('rows', {})
  }

  private updateStripes(): void {
    for (const [i, { classList }] of this.rows.entries()) {
      classList.toggle('odd', i % 2 === 0)
      classList.toggle('even', i % 2 === 1)
    }
  }
}

/** Replaces the content of an element with a drawing of the symbol, at most 60 pixels wide. */
export function _drawSymbolPreview(container: Element, symbol: MapSymbol | null): void {
  container.replaceChildren()
  if (!symbol || (symbolUtils.isPictureMarkerSymbol(symbol) && !hasImage(symbol))) return
  const { width, height } = previewSize(symbol)
  const drawing = symbolUtils.createSymbolNode(symbol, { width: Math.min(width, 60), height })
  if (drawing) container.append(drawing)
}

function makeCell(className: string, content: HTMLElement): HTMLElement {
  const node = make('td', className)
  node.append(content)
  return node
}
