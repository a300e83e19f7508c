import type MapSymbol from 'corvane/symbols/MapSymbol'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import navigateWithArrows, { horizontalArrows } from 'toolkit/navigateWithArrows'
import symbolUtils from '../../symbolUtils'
import type { SetEntry, SetName } from './symbolSets'

const columnCount = 8
const previewSize = { width: 36, height: 36 }

/** The symbols in a set, to select from. */
export default class IconTable extends Control<{ select: MapSymbol }> {
  #items: HTMLButtonElement[]

  constructor(
    kind: string,
    readonly name: SetName,
    entries: SetEntry[],
  ) {
    const className = `${kind}-icon-table`
    super({ template: '<table role="presentation"></table>' })
    this.domNode.classList.add('icon-table', className, `${className}-${name}`)
    const body = make('tbody')
    this.#items = entries.map((entry) => this.makeItem(entry))
    for (let start = 0; start < entries.length; start += columnCount) {
      const row = make('tr')
      for (const item of this.#items.slice(start, start + columnCount)) {
        const cell = make('td', 'symbol-td-item')
        cell.append(item)
        row.append(cell)
      }
      body.append(row)
    }
    this.domNode.append(body)
    for (const item of this.#items.slice(1)) item.tabIndex = -1
    this.own(
      navigateWithArrows(this.domNode, 'button', () => ({
        ...horizontalArrows(),
        ArrowDown: columnCount,
        ArrowUp: -columnCount,
      })),
    )
  }

  private makeItem({ json, symbol }: SetEntry): HTMLButtonElement {
    const { name = '' } = json
    const properties = { type: 'button', title: name, ariaLabel: name, ariaPressed: 'false' } as const
    const item = make('button', 'symbol-div-item', properties)
    const drawing = symbolUtils.createSymbolNode(symbol, previewSize)?.firstElementChild
    if (drawing) {
      drawing.classList.add('svg-node')
      item.append(drawing)
    }
    this.listen(item, 'click', () => {
      this.setSelected(item)
      // Copy the symbol, because the set is used again.
      const copy = symbolUtils.cloneSymbol(symbol)
      if (copy) this.emit('select', copy)
    })
    return item
  }

  private setSelected(selected: HTMLButtonElement): void {
    for (const item of this.#items) {
      item.classList.toggle('selected-symbol-div-item', item === selected)
      item.ariaPressed = String(item === selected)
    }
  }
}
