import type { ColorValue } from '../Color'
import type { SymbolJSON } from './MapSymbol'
import SimpleLineSymbol, { type LineStyle } from './SimpleLineSymbol'
import { toPixels, toPoints } from './units'

export type LineCap = 'butt' | 'round' | 'square'
export type LineJoin = 'miter' | 'round' | 'bevel'

/** A line with settings for its ends and corners. */
export default class CartographicLineSymbol extends SimpleLineSymbol {
  override readonly declaredClass = 'corvane.symbol.CartographicLineSymbol'
  override readonly type = 'cartographiclinesymbol'
  cap: LineCap
  join: LineJoin
  miterLimit: number

  constructor(
    style?: LineStyle | SymbolJSON | null,
    color?: ColorValue | null,
    width?: number,
    cap: LineCap = 'butt',
    join: LineJoin = 'miter',
    miterLimit = 10,
  ) {
    super(style, color, width)
    const json = style && typeof style === 'object' ? style : null
    this.cap = json ? (removePrefix(json.cap, 'corvaneLCS') as LineCap) || 'butt' : cap
    this.join = json ? (removePrefix(json.join, 'corvaneLJS') as LineJoin) || 'miter' : join
    this.miterLimit = json?.miterLimit != null ? toPixels(Number(json.miterLimit)) : miterLimit
  }

  override getStroke() {
    const stroke = super.getStroke()
    return stroke && { ...stroke, cap: this.cap, join: this.join, miterLimit: this.miterLimit }
  }

  override toJson(): SymbolJSON {
    return {
      ...super.toJson(),
      type: 'corvaneCLS',
      cap: 'corvaneLCS' + capitalize(this.cap),
      join: 'corvaneLJS' + capitalize(this.join),
      miterLimit: toPoints(this.miterLimit),
    }
  }
}

function removePrefix(name: unknown, prefix: string): string {
  return typeof name === 'string' ? name.replace(prefix, '').toLowerCase() : ''
}

function capitalize(text: string): string {
  return text[0]!.toUpperCase() + text.slice(1)
}
