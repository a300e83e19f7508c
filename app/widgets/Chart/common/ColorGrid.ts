import Color from 'corvane/Color'
import { toRgb } from 'kesto/controls/color/hsv'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import navigateWithArrows, { horizontalArrows } from 'toolkit/navigateWithArrows'

const [rows, columns] = [7, 10]

/** A grid of 70 colors: a row of grays, and below it all hues from light to dark. */
export default class ColorGrid extends Control<{ change: string }> {
  onChange = this.hook<[color: string]>('change')

  constructor(label: string) {
    super({ template: '<div class="kesto-chart-color-grid" role="group"></div>' })
    const { domNode } = this
    domNode.ariaLabel = label
    for (let index = 0; index < rows * columns; index++) {
      const color = colorAt(Math.floor(index / columns), index % columns)
      const button = make('button', '', { type: 'button', title: color, tabIndex: index ? -1 : 0 })
      button.style.backgroundColor = color
      domNode.append(button)
    }
    this.own(
      navigateWithArrows(domNode, 'button', () => ({
        ...horizontalArrows(),
        ArrowDown: columns,
        ArrowUp: -columns,
      })),
    )
    this.listen(domNode, 'click', ({ target }) => {
      if (target instanceof HTMLButtonElement) this.onChange(target.title)
    })
  }
}

function colorAt(row: number, column: number): string {
  if (!row) return new Color(toRgb({ h: 0, s: 0, v: 1 - column / (columns - 1) })).toHex()
  const [s, v] = [
    [0.3, 1],
    [0.55, 0.95],
    [0.8, 0.9],
    [0.85, 0.72],
    [0.85, 0.52],
    [0.8, 0.34],
  ][row - 1] as [number, number]
  return new Color(toRgb({ h: (column * 360) / columns, s, v })).toHex()
}
