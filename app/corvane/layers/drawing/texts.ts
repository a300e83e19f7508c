import layOutText from 'rules/drawing/layOutText'
import type Color from '../../Color'
import type TextSymbol from '../../symbols/TextSymbol'
import type { Mark } from './marks'
import { getScratchContext } from './scratch'

/** One or more lines of text. */
export function textMark(symbol: TextSymbol): Mark | null {
  const { text, font, color, horizontalAlignment, verticalAlignment } = symbol
  if (!text) return null
  const prepare = (context: CanvasRenderingContext2D) => {
    context.font = font.toCss()
    context.fontKerning = symbol.kerning ? 'auto' : 'none'
    return context
  }
  const toOutline = (color: Color | null, size: number) =>
    color && size > 0 ? { color: color.toCss(true), size } : null
  const { box, paint } = layOutText(prepare(getScratchContext()), {
    text,
    size: font.size,
    pixelRatio: 1,
    color: color?.toCss(true) ?? null,
    halo: toOutline(symbol.haloColor, symbol.haloSize),
    background: symbol.backgroundColor?.toCss(true) ?? null,
    border: toOutline(symbol.borderLineColor, symbol.borderLineSize),
    horizontalAlignment,
    verticalAlignment,
    rightToLeft: symbol.rightToLeft,
    decoration: font.decoration,
    rotatesLetters: symbol.rotated,
  })
  return { box, paint: (context) => paint(prepare(context)) }
}
