import Color, { type ColorValue } from '../Color'
import MapSymbol, { type SymbolJSON } from './MapSymbol'
import SimpleLineSymbol from './SimpleLineSymbol'
import { styleFromJson } from './styleNames'

const styles = {
  solid: 'Solid',
  none: 'Null',
  horizontal: 'Horizontal',
  vertical: 'Vertical',
  forwarddiagonal: 'ForwardDiagonal',
  backwarddiagonal: 'BackwardDiagonal',
  cross: 'Cross',
  diagonalcross: 'DiagonalCross',
} as const
export type FillStyle = keyof typeof styles

export default class SimpleFillSymbol extends MapSymbol {
  static readonly STYLE_SOLID = 'solid'
  static readonly STYLE_NULL = 'none'

  readonly declaredClass = 'corvane.symbol.SimpleFillSymbol'
  readonly type = 'simplefillsymbol'
  style: FillStyle = 'solid'
  outline: SimpleLineSymbol | null = null

  /** Takes the services' JSON, or a style, an outline, and a color. */
  constructor(
    styleOrJson?: FillStyle | SymbolJSON | null,
    outline?: SimpleLineSymbol | null,
    color?: ColorValue | null,
  ) {
    super()
    if (styleOrJson && typeof styleOrJson === 'object') {
      this.style = (styleFromJson('corvaneSFS', styleOrJson.style, styles) as FillStyle) ?? 'solid'
      this.color = Color.fromJson(styleOrJson.color as number[] | null)
      this.outline = styleOrJson.outline ? new SimpleLineSymbol(styleOrJson.outline as SymbolJSON) : null
    } else {
      if (styleOrJson) this.style = styleOrJson
      this.outline = outline === undefined ? new SimpleLineSymbol() : outline
      this.color = color === null ? null : new Color(color ?? [0, 0, 0, 0.25])
    }
  }

  setStyle(style: FillStyle): this {
    this.style = style
    return this
  }

  toJson(): SymbolJSON {
    return {
      type: 'corvaneSFS',
      style: 'corvaneSFS' + styles[this.style],
      color: this.color?.toJson() ?? null,
      ...(this.outline ? { outline: this.outline.toJson() } : {}),
    }
  }
}
