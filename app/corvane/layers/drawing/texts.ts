import layText from 'rules/drawing/layText'
import type Color from '../../Color'
import type TextSymbol from '../../symbols/TextSymbol'
import type { Mark } from './marks'
import { scratch } from './scratch'

/** One or more lines of text. */
export function textMark(symbol: TextSymbol): Mark | null {
  const { text, font, color, horizontalAlignment, verticalAlignment } = symbol
  if (!text) return null
  const prepare = (context: CanvasRenderingContext2D) => {
    context.font = font.toCss()
    context.fontKerning = symbol.kerning ? 'auto' : 'none'
    return context
  }
  const lineOf = (color: Color | null, size: number) =>
    color && size > 0 ? { color: color.toCss(true), size } : null
  const { box, paint } = layText(prepare(scratch()), {
    text,
    size: font.size,
    pixel: 1,
    color: color?.toCss(true) ?? null,
    halo: lineOf(symbol.haloColor, symbol.haloSize),
    background: symbol.backgroundColor?.toCss(true) ?? null,
    border: lineOf(symbol.borderLineColor, symbol.borderLineSize),
    horizontalAlignment,
    verticalAlignment,
    rightToLeft: symbol.rightToLeft,
    decoration: font.decoration,
    isTurned: symbol.rotated,
  })
  return { box, paint: (context) => paint(prepare(context)) }
}
