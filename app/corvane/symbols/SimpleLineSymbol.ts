import Color, { type ColorValue } from '../Color'
import MapSymbol, { type SymbolJSON } from './MapSymbol'
import { styleFromJson } from './styleNames'
import { toPixels, toPoints } from './units'

const styles = {
  solid: 'Solid',
  dash: 'Dash',
  dot: 'Dot',
  dashdot: 'DashDot',
  dashdotdot: 'DashDotDot',
  longdash: 'LongDash',
  longdashdot: 'LongDashDot',
  shortdash: 'ShortDash',
  shortdashdot: 'ShortDashDot',
  shortdashdotdot: 'ShortDashDotDot',
  shortdot: 'ShortDot',
  none: 'Null',
} as const
export type LineStyle = keyof typeof styles

export default class SimpleLineSymbol extends MapSymbol {
  static readonly STYLE_SOLID = 'solid'
  static readonly STYLE_DASH = 'dash'
  static readonly STYLE_DOT = 'dot'
  static readonly STYLE_DASHDOT = 'dashdot'
  static readonly STYLE_DASHDOTDOT = 'dashdotdot'
  static readonly STYLE_LONGDASH = 'longdash'
  static readonly STYLE_LONGDASHDOT = 'longdashdot'
  static readonly STYLE_SHORTDASH = 'shortdash'
  static readonly STYLE_SHORTDASHDOT = 'shortdashdot'
  static readonly STYLE_SHORTDASHDOTDOT = 'shortdashdotdot'
  static readonly STYLE_SHORTDOT = 'shortdot'
  static readonly STYLE_NULL = 'none'

  readonly declaredClass: string = 'corvane.symbol.SimpleLineSymbol'
  readonly type: 'simplelinesymbol' | 'cartographiclinesymbol' = 'simplelinesymbol'
  style: LineStyle = 'solid'
  /** Pixels. */
  width = 1

  /** From the services' record, or from style, colour and width in pixels. */
  constructor(style?: LineStyle | SymbolJSON | null, color?: ColorValue | null, width?: number) {
    super()
    if (style && typeof style === 'object') {
      this.style = (styleFromJson('corvaneSLS', style.style, styles) as LineStyle) ?? 'solid'
      this.color = Color.fromJson(style.color as number[] | null)
      this.width = toPixels(Number(style.width ?? 1))
    } else {
      if (style) this.style = style
      this.color = color === null ? null : new Color(color ?? 'black')
      this.width = width ?? 1
    }
  }

  setStyle(style: LineStyle): this {
    this.style = style
    return this
  }

  setWidth(width: number): this {
    this.width = width
    return this
  }

  /** The line as drawing surfaces take it; none where nothing is drawn. */
  getStroke(): { color: Color; style: LineStyle; width: number; cap: string; join: string } | null {
    const { color, style, width } = this
    if (!color || style === 'none' || !(width > 0)) return null
    return { color, style, width, cap: 'butt', join: 'round' }
  }

  toJson(): SymbolJSON {
    return {
      type: 'corvaneSLS',
      style: 'corvaneSLS' + styles[this.style],
      color: this.color?.toJson() ?? null,
      width: toPoints(this.width),
    }
  }
}
