import Color from 'corvane/Color'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import Control from 'toolkit/Control'
import NumberBox from 'toolkit/NumberBox'
import symbolUtils from '../../symbolUtils'
import type Transparency from '../_Transparency'
import type ColorPicker from '../ColorPicker'
import IconTable from './IconTable'
import { readSet, type SetName } from './symbolSets'

/** The settings for one type of symbol. Every symbol that it returns is a new one, which doesn't change later. */
export default abstract class Section<S extends MapSymbol = MapSymbol> extends Control<{
  change: MapSymbol
  resize: object
}> {
  symbol: S | null = null
  /** False while the controls are being filled, because the user doesn't make those changes. */
  _invokeSymbolChangeEvent = true

  /** Shows a symbol's settings. */
  abstract show(symbol: S): void
  /** Builds a symbol from the settings. */
  abstract buildSymbol(): S | null

  protected fill(setControls: () => void): void {
    this._invokeSymbolChangeEvent = false
    try {
      setControls()
    } finally {
      this._invokeSymbolChangeEvent = true
    }
  }

  protected onSettingChange(): void {
    if (!this._invokeSymbolChangeEvent) return
    const symbol = this.buildSymbol()
    if (symbol) this.emit('change', symbol)
  }

  protected watch(...controls: (HTMLElement | NumberBox | ColorPicker | Transparency)[]): void {
    for (const control of controls) {
      const input = control instanceof NumberBox ? control.inputNode : control
      if (input instanceof HTMLElement) this.listen(input, 'input', () => this.onSettingChange())
      else this.own((input as Control<{ change: unknown }>).on('change', () => this.onSettingChange()))
    }
  }

  /** A number of pixels with up to two decimals, because sizes are stored in points. One point is 1.333333 pixels. */
  protected makeNumberBox(attachPoint: string, min: number, max: number, step?: number): NumberBox {
    const options = {
      min,
      max,
      step,
      places: 2,
      autoCorrect: true,
      invalidMessage: kestoNls.filterBuilder.needNumber,
    }
    return this.own(new NumberBox({ value: min, ...options }, this.attached(attachPoint)))
  }

  protected drawPreview(container: HTMLElement, symbol: MapSymbol): void {
    const node = symbolUtils.createSymbolNode(symbol)
    container.replaceChildren(...(node ? [node] : []))
  }

  /** Loads a set and adds its table to the page, unless this control has been destroyed in the meantime. */
  protected async loadTable(kind: string, name: SetName, container: HTMLElement): Promise<IconTable | null> {
    const entries = await readSet(name)
    if (this.destroyed) return null
    const table = this.own(new IconTable(kind, name, entries))
    table.placeAt(container)
    return table
  }
}

/** Also updates the picker's panel, so that the user starts from the current color. */
export function showColor(picker: ColorPicker, color: Color | null): void {
  const displayedColor = new Color(color ?? '#ccc')
  picker.setColor(displayedColor)
  picker.picker.setColor(displayedColor.toHex(), true)
}

/** The picker's color with the slider's opacity. */
export function readColor(picker: ColorPicker, slider: Transparency): Color {
  const color = new Color(picker.getColor())
  color.a = slider.getAlpha()
  return color
}
