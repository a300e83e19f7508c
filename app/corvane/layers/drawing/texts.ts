import { decorations, decorationWidth, linesOf } from 'rules/drawing/forms'
import type TextSymbol from '../../symbols/TextSymbol'
import type { Mark } from './marks'
import { scratch } from './scratch'

const padding = 2

/** One or more lines of text. */
export function textMark(symbol: TextSymbol): Mark | null {
  const { text, font, color, haloColor, haloSize, backgroundColor, borderLineColor, borderLineSize } = symbol
  if (!text) return null
  const lines = text.split(/\r?\n/)
  const write = symbol.rotated ? turnedLetters : plainLine
  const prepare = (context: CanvasRenderingContext2D) => {
    context.font = font.toCss()
    context.textAlign = 'left'
    context.textBaseline = 'alphabetic'
    context.direction = symbol.rightToLeft ? 'rtl' : 'ltr'
    context.fontKerning = symbol.kerning ? 'auto' : 'none'
  }
  const measure = scratch()
  prepare(measure)
  const { fontBoundingBoxAscent: ascent, fontBoundingBoxDescent: descent } = measure.measureText('x')
  const widths = lines.map((line) =>
    symbol.rotated ? line.length * ascent : measure.measureText(line).width,
  )
  const width = Math.max(...widths)

  const part = { left: 0, justify: 0, center: 0.5, right: 1 }[symbol.horizontalAlignment] ?? 0.5
  const left = -width * part
  const letters = { size: font.size, ascent, descent }
  const { top, height, step } = linesOf(lines.length, letters, symbol.verticalAlignment)
  const halo = haloColor && haloSize > 0 ? haloSize : 0
  const rim = Math.max(halo, backgroundColor || borderLineColor ? padding + borderLineSize / 2 : 0)

  return {
    box: [left - rim, top - rim, left + width + rim, top + height + rim],
    paint(context) {
      prepare(context)
      const place = [left - padding, top - padding, width + 2 * padding, height + 2 * padding] as const
      if (backgroundColor) {
        context.fillStyle = backgroundColor.toCss(true)
        context.fillRect(...place)
      }
      context.setLineDash([])
      context.lineJoin = 'round'
      if (borderLineColor && borderLineSize > 0) {
        context.strokeStyle = borderLineColor.toCss(true)
        context.lineWidth = borderLineSize
        context.strokeRect(...place)
      }
      const each = (draw: (letters: string, x: number, y: number) => void) =>
        lines.forEach((line, i) => {
          write(context, line, left + (width - widths[i]!) * part, top + ascent + i * step, ascent, draw)
        })
      if (halo) {
        context.strokeStyle = haloColor!.toCss(true)
        context.lineWidth = 2 * halo
        each((letters, x, y) => context.strokeText(letters, x, y))
      }
      if (!color) return
      context.fillStyle = color.toCss(true)
      each((letters, x, y) => context.fillText(letters, x, y))
      const rise = decorations[font.decoration]
      if (rise == null) return
      lines.forEach((_, i) => {
        const y = top + ascent + i * step - rise * font.size
        const thickness = Math.max(1, font.size * decorationWidth)
        context.fillRect(left + (width - widths[i]!) * part, y, widths[i]!, thickness)
      })
    },
  }
}

type Write = (
  context: CanvasRenderingContext2D,
  line: string,
  x: number,
  y: number,
  ascent: number,
  draw: (letters: string, x: number, y: number) => void,
) => void

const plainLine: Write = (_context, line, x, y, _ascent, draw) => draw(line, x, y)

/** Every letter lies on its side, the line still runs on. */
const turnedLetters: Write = (context, line, x, y, ascent, draw) => {
  ;[...line].forEach((letter, i) => {
    context.save()
    context.translate(x + i * ascent, y - ascent)
    context.rotate(Math.PI / 2)
    draw(letter, 0, 0)
    context.restore()
  })
}
