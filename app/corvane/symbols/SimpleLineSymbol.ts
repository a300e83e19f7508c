import { defaultSizes } from 'rules/drawing/symbols'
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

  readonly declaredClass: string = 'corvane.symbol.SimpleLineSymbol'
  readonly type: 'simplelinesymbol' | 'cartographiclinesymbol' = 'simplelinesymbol'
  style: LineStyle = 'solid'
  /** Pixels. */
  width = 1

  /** Takes the services' JSON, or a style, a color, and a width in pixels. */
  constructor(styleOrJson?: LineStyle | SymbolJSON | null, color?: ColorValue | null, width?: number) {
    super()
    if (styleOrJson && typeof styleOrJson === 'object') {
      this.style = (styleFromJson('corvaneSLS', styleOrJson.style, styles) as LineStyle) ?? 'solid'
      this.color = Color.fromJson(styleOrJson.color as number[] | null)
      this.width = toPixels(Number(styleOrJson.width ?? defaultSizes.line))
    } else {
      if (styleOrJson) this.style = styleOrJson
      this.color = color === null ? null : new Color(color ?? 'black')
      this.width = width ?? 1
    }
  }

  setWidth(width: number): this {
    this.width = width
    return this
  }

  /** The stroke to draw the line with; null if the line is invisible. */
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
