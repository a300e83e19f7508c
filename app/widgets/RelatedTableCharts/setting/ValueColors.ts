import Color from 'corvane/Color'
import ColorPicker from 'kesto/controls/ColorPicker'
import Control from 'toolkit/Control'
import make from 'toolkit/make'

export interface ColoredValue {
  value: string
  text: string
  color: string
}

interface Line extends ColoredValue {
  swatch: HTMLButtonElement
  name: HTMLButtonElement
}

/** Sets a color for each value of a field. Users can select several values and change their color together. */
export default class ValueColors extends Control<{ change: object }> {
  private lines: Line[] = []
  private edited: Line | null = null
  /** A single picker for all values, because a field may have hundreds of them. */
  private picker = this.own(new ColorPicker())

  constructor(private texts: { fieldColorColor: string; fieldColorLabel: string }) {
    super({ baseClass: 'corvaneCTValueColors' })
    this.picker.on('change', (color) => this.paint(color.toHex()))
    this.picker.tooltipDialog.on('close', () => {
      const { edited } = this
      this.edited = null
      if (edited && isMarked(edited)) for (const line of this.lines) mark(line, false)
    })
  }

  get values(): Record<string, string> {
    return Object.fromEntries(this.lines.map(({ value, color }) => [value, color]))
  }

  show(values: ColoredValue[]): void {
    this.picker.hideTooltipDialog()
    const { fieldColorColor, fieldColorLabel } = this.texts
    const head = make('div', 'head')
    head.append(...[fieldColorColor, fieldColorLabel].map((textContent) => make('span', '', { textContent })))
    this.lines = values.map((value) => this.makeLine(value))
    const rows = this.lines.map(({ swatch, name }) => {
      const row = make('div', 'line')
      row.append(swatch, name)
      return row
    })
    this.domNode.replaceChildren(head, ...rows)
  }

  private makeLine(given: ColoredValue): Line {
    const { text, color } = given
    const swatch = make('button', 'fieldColorPicker', {
      type: 'button',
      ariaLabel: `${this.texts.fieldColorColor}: ${text}`,
      ariaHasPopup: 'dialog',
    })
    swatch.style.background = color
    const name = make('button', 'name', { type: 'button', ariaPressed: 'false' })
    name.append(make('bdi', '', { textContent: text }))
    const line = { ...given, swatch, name }
    swatch.addEventListener('click', () => this.edit(line))
    name.addEventListener('click', () => mark(line, !isMarked(line)))
    return line
  }

  private edit(line: Line): void {
    const { picker } = this
    const isOpen = this.edited === line
    picker.hideTooltipDialog()
    if (isOpen) return
    // `edited` isn't set yet, so `paint` ignores these changes.
    picker.setColor(new Color(line.color))
    picker.picker.setColor(line.color, true)
    this.edited = line
    picker.tooltipDialog.open(line.swatch)
  }

  private paint(color: string): void {
    const { edited, lines } = this
    if (!edited) return
    for (const line of isMarked(edited) ? lines.filter(isMarked) : [edited]) {
      line.color = color
      line.swatch.style.background = color
    }
    this.emit('change', {})
  }
}

function isMarked({ name }: Line): boolean {
  return name.ariaPressed === 'true'
}

function mark({ name }: Line, isOn: boolean): void {
  name.ariaPressed = String(isOn)
  name.parentElement?.classList.toggle('kesto-state-active', isOn)
}
