import type MapSymbol from 'corvane/symbols/MapSymbol'
import Control from 'toolkit/Control'
import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import symbolUtils, { hasPicture, previewSize } from '../../symbolUtils'

/** The data of a line in either table. */
export interface LineData {
  symbol: MapSymbol | null
  label: string
}

export type Line<T> = HTMLTableRowElement & T

interface LineOptions<T> {
  className: string
  /** The class of the cell with the text. */
  cellName: string
  textOf: (line: T) => string
}

/** The lines of a table of symbols. Clicking a line selects it, and clicking its icon deletes it. */
export default class SymbolLines<T extends LineData> extends Control<{
  /** Passes the selected line, or null. */
  select: [line: Line<T> | null]
  /** Fires after lines were added or removed. */
  lines: object
}> {
  selected: Line<T> | null = null

  constructor(
    private options: LineOptions<T>,
    node: HTMLElement,
  ) {
    super({ template: '<tbody></tbody>' }, node)
  }

  get lines(): Line<T>[] {
    return [...this.domNode.children] as Line<T>[]
  }

  add(data: T): Line<T> {
    const { className, cellName } = this.options
    const line = Object.assign(make('tr', className, { tabIndex: 0 }), data)
    const ariaLabel = kestoNls.rendererChooser.delete
    const remove = make('button', 'delete-div', { type: 'button', ariaLabel })
    remove.append(make('span', 'kesto-icon kesto-icon-delete'))
    line.append(
      cell('symbol-td', make('div', 'symbol-div')),
      cell(cellName, make('div', 'label-div')),
      cell('delete-td', remove),
    )
    line.addEventListener('click', () => this.select(line))
    line.addEventListener('keydown', (event) => {
      if (event.target !== line || !['Enter', ' '].includes(event.key)) return
      event.preventDefault()
      this.select(line)
    })
    remove.addEventListener('click', (event) => {
      event.stopPropagation()
      if (!isSecondClick(event)) this.remove(line)
    })
    this.domNode.append(line)
    this.show(line)
    this.stripe()
    this.emit('lines', {})
    return line
  }

  select(line: Line<T> | null): void {
    for (const other of this.lines) {
      other.classList.toggle('selected', other === line)
      other.ariaCurrent = String(other === line)
    }
    this.selected = line
    this.emit('select', line)
  }

  /** Updates the symbol and text of a line. */
  show(line: Line<T>): void {
    const text = this.options.textOf(line)
    line.ariaLabel = text
    line.querySelector('.label-div')!.textContent = text
    _drawSymbolPreview(line.querySelector('.symbol-div')!, line.symbol)
  }

  clear(): void {
    if (this.selected) this.select(null)
    this.domNode.replaceChildren()
    this.emit('lines', {})
  }

  private remove(line: Line<T>): void {
    if (line === this.selected) this.select(null)
    const next = (line.nextElementSibling ?? line.previousElementSibling) as HTMLElement | null
    line.remove()
    next?.focus()
    this.stripe()
    this.emit('lines', {})
  }

  private stripe(): void {
    for (const [i, { classList }] of this.lines.entries()) {
      classList.toggle('odd', i % 2 === 0)
      classList.toggle('even', i % 2 === 1)
    }
  }
}

/** Replaces the content of an element with a drawing of the symbol, at most 60 pixels wide. */
export function _drawSymbolPreview(place: Element, symbol: MapSymbol | null): void {
  place.replaceChildren()
  if (!symbol || (symbolUtils.isPictureMarkerSymbol(symbol) && !hasPicture(symbol))) return
  const { width, height } = previewSize(symbol)
  const drawing = symbolUtils.createSymbolNode(symbol, { width: Math.min(width, 60), height })
  if (drawing) place.append(drawing)
}

function cell(className: string, content: HTMLElement): HTMLElement {
  const node = make('td', className)
  node.append(content)
  return node
}
