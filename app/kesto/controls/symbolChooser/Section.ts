import Color from 'corvane/Color'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import Control from 'toolkit/Control'
import NumberBox from 'toolkit/NumberBox'
import symbolUtils from '../../symbolUtils'
import type Transparency from '../_Transparency'
import type ColorPicker from '../ColorPicker'
import IconTable from './IconTable'
import { readSet, type SetName } from './symbolSets'

/** The settings of one kind of symbol. Every symbol that it hands out is a new one, which no later change touches. */
export default abstract class Section<S extends MapSymbol = MapSymbol> extends Control<{
  change: MapSymbol
  resize: object
}> {
  symbol: S | null = null
  /** False while the controls are being filled: what they report then is no change of the user's. */
  _invokeSymbolChangeEvent = true

  /** Shows a symbol's settings. */
  abstract show(symbol: S): void
  /** The symbol that the settings make. */
  abstract read(): S | null

  protected fill(fill: () => void): void {
    this._invokeSymbolChangeEvent = false
    try {
      fill()
    } finally {
      this._invokeSymbolChangeEvent = true
    }
  }

  protected onSettingChange(): void {
    if (!this._invokeSymbolChangeEvent) return
    const symbol = this.read()
    if (symbol) this.emit('change', symbol)
  }

  protected watch(...controls: (HTMLElement | NumberBox | ColorPicker | Transparency)[]): void {
    for (const control of controls) {
      const input = control instanceof NumberBox ? control.inputNode : control
      if (input instanceof HTMLElement) this.listen(input, 'input', () => this.onSettingChange())
      else this.own((input as Control<{ change: unknown }>).on('change', () => this.onSettingChange()))
    }
  }

  /** A number in pixels: sizes come from points, 1 of which is 1.333333 pixels. */
  protected numberBox(place: string, min: number, max: number, step?: number): NumberBox {
    const options = {
      min,
      max,
      step,
      places: 2,
      yields: true,
      invalidMessage: kestoNls.filterBuilder.needNumber,
    }
    return this.own(new NumberBox({ value: min, ...options }, this.attached(place)))
  }

  protected drawPreview(place: HTMLElement, symbol: MapSymbol): void {
    const node = symbolUtils.createSymbolNode(symbol)
    place.replaceChildren(...(node ? [node] : []))
  }

  /** Reads a set and puts its table into the page, unless the page has moved on meanwhile. */
  protected async loadTable(kind: string, name: SetName, place: HTMLElement): Promise<IconTable | null> {
    const entries = await readSet(name)
    if (this.destroyed) return null
    const table = this.own(new IconTable(kind, name, entries))
    table.placeAt(place)
    return table
  }
}

/** The picker's panel follows, so that the user goes on from the colour that the swatch shows. */
export function showColor(picker: ColorPicker, color: Color | null): void {
  const shown = new Color(color ?? '#ccc')
  picker.setColor(shown)
  picker.picker.setColor(shown.toHex(), true)
}

/** The picker's colour with the slider's opacity. */
export function readColor(picker: ColorPicker, slider: Transparency): Color {
  const color = new Color(picker.getColor())
  color.a = slider.getAlpha()
  return color
}
