import Color from 'corvane/Color'
import ColorPicker from 'kesto/controls/ColorPicker'
import Control from 'toolkit/Control'
import make from 'toolkit/make'

export interface ColoredValue {
  value: string
  text: string
  color: string
}

interface ColorRow extends ColoredValue {
  swatch: HTMLButtonElement
  nameButton: HTMLButtonElement
}

/** Sets a color for each value of a field. Users can select several values and change their color together. */
export default class ValueColors extends Control<{ change: object }> {
  private colorRows: ColorRow[] = []
  private edited: ColorRow | null = null
  /** A single picker for all values, because a field may have hundreds of them. */
  private picker = this.own(new ColorPicker())

  constructor(private texts: { fieldColorColor: string; fieldColorLabel: string }) {
    super({ baseClass: 'corvaneCTValueColors' })
    this.picker.on('change', (color) => this.paint(color.toHex()))
    this.picker.tooltipDialog.on('close', () => {
      const { edited } = this
      this.edited = null
      if (edited && isSelected(edited)) for (const colorRow of this.colorRows) setSelected(colorRow, false)
    })
  }

  get values(): Record<string, string> {
    return Object.fromEntries(this.colorRows.map(({ value, color }) => [value, color]))
  }

  show(values: ColoredValue[]): void {
    this.picker.hideTooltipDialog()
    const { fieldColorColor, fieldColorLabel } = this.texts
    const head = make('div', 'head')
    head.append(...[fieldColorColor, fieldColorLabel].map((textContent) => make('span', '', { textContent })))
    this.colorRows = values.map((value) => this.createRow(value))
    const rows = this.colorRows.map(({ swatch, nameButton }) => {
      const row = make('div', 'line')
      row.append(swatch, nameButton)
      return row
    })
    this.domNode.replaceChildren(head, ...rows)
  }

  private createRow(coloredValue: ColoredValue): ColorRow {
    const { text, color } = coloredValue
    const swatch = make('button', 'fieldColorPicker', {
      type: 'button',
      ariaLabel: `${this.texts.fieldColorColor}: ${text}`,
      ariaHasPopup: 'dialog',
    })
    swatch.style.background = color
    const nameButton = make('button', 'name', { type: 'button', ariaPressed: 'false' })
    nameButton.append(make('bdi', '', { textContent: text }))
    const colorRow = { ...coloredValue, swatch, nameButton }
    swatch.addEventListener('click', () => this.edit(colorRow))
    nameButton.addEventListener('click', () => setSelected(colorRow, !isSelected(colorRow)))
    return colorRow
  }

  private edit(colorRow: ColorRow): void {
    const { picker } = this
    const isOpen = this.edited === colorRow
    picker.hideTooltipDialog()
    if (isOpen) return
    // `edited` isn't set yet, so `paint` ignores these changes.
    picker.setColor(new Color(colorRow.color))
    picker.picker.setColor(colorRow.color, true)
    this.edited = colorRow
    picker.tooltipDialog.open(colorRow.swatch)
  }

  private paint(color: string): void {
    const { edited, colorRows } = this
    if (!edited) return
    for (const colorRow of isSelected(edited) ? colorRows.filter(isSelected) : [edited]) {
      colorRow.color = color
      colorRow.swatch.style.background = color
    }
    this.emit('change', {})
  }
}

function isSelected({ nameButton }: ColorRow): boolean {
  return nameButton.ariaPressed === 'true'
}

function setSelected({ nameButton }: ColorRow, isOn: boolean): void {
  nameButton.ariaPressed = String(isOn)
  nameButton.parentElement?.classList.toggle('kesto-state-active', isOn)
}
