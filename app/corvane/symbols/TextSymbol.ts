import Color, { type ColorValue } from '../Color'
import Font, { type FontJSON } from './Font'
import type { SymbolJSON } from './MapSymbol'
import MarkerSymbol from './MarkerSymbol'
import { toPixels, toPoints } from './units'

export type HorizontalAlignment = 'left' | 'center' | 'right' | 'justify'
export type VerticalAlignment = 'top' | 'middle' | 'baseline' | 'bottom'

export default class TextSymbol extends MarkerSymbol {
  readonly declaredClass = 'corvane.symbol.TextSymbol'
  readonly type = 'textsymbol'
  text = ''
  font: Font
  /** Which part of the text is at the location. */
  horizontalAlignment: HorizontalAlignment = 'center'
  verticalAlignment: VerticalAlignment = 'baseline'
  haloColor: Color | null = null
  /** Pixels. */
  haloSize = 0
  backgroundColor: Color | null = null
  borderLineColor: Color | null = null
  borderLineSize = 0
  /** Whether each letter is turned by 90 degrees. */
  rotated = false
  kerning = true
  rightToLeft = false

  /** Takes the services' JSON, or a text, a font, and a color. */
  constructor(text: string | SymbolJSON = '', font?: Font | null, color?: ColorValue | null) {
    super()
    if (typeof text === 'string') {
      this.text = text
      this.font = font ?? new Font()
      this.color = color === null ? null : new Color(color ?? 'black')
      return
    }
    const json = text
    this.text = String(json.text ?? '')
    this.font = Font.fromJson((json.font as FontJSON) ?? {})
    this.color = Color.fromJson((json.color as number[]) ?? [0, 0, 0, 255])
    this.horizontalAlignment = (json.horizontalAlignment as HorizontalAlignment) ?? 'center'
    this.verticalAlignment = (json.verticalAlignment as VerticalAlignment) ?? 'baseline'
    this.haloColor = Color.fromJson(json.haloColor as number[] | null)
    this.haloSize = toPixels(Number(json.haloSize ?? 0))
    this.backgroundColor = Color.fromJson(json.backgroundColor as number[] | null)
    this.borderLineColor = Color.fromJson(json.borderLineColor as number[] | null)
    this.borderLineSize = toPixels(Number(json.borderLineSize ?? 0))
    this.rotated = !!json.rotated
    this.kerning = json.kerning !== false
    this.rightToLeft = !!json.rightToLeft
    this.readPlacement(json)
  }

  setText(text: string): this {
    this.text = text
    return this
  }

  setHorizontalAlignment(alignment: HorizontalAlignment): this {
    this.horizontalAlignment = alignment
    return this
  }

  setVerticalAlignment(alignment: VerticalAlignment): this {
    this.verticalAlignment = alignment
    return this
  }

  setHaloColor(color: ColorValue | null): this {
    this.haloColor = color ? new Color(color) : null
    return this
  }

  setHaloSize(size: number): this {
    this.haloSize = size
    return this
  }

  toJson(): SymbolJSON {
    const { text, horizontalAlignment, verticalAlignment, rotated, kerning, rightToLeft } = this
    return {
      type: 'corvaneTS',
      color: this.color?.toJson() ?? null,
      backgroundColor: this.backgroundColor?.toJson() ?? null,
      borderLineColor: this.borderLineColor?.toJson() ?? null,
      borderLineSize: toPoints(this.borderLineSize),
      haloColor: this.haloColor?.toJson() ?? null,
      haloSize: toPoints(this.haloSize),
      verticalAlignment,
      horizontalAlignment,
      rightToLeft,
      ...this.placementToJson(),
      text,
      rotated,
      kerning,
      font: this.font.toJson(),
    }
  }
}
