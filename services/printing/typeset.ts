import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas'
import directionOf from '../../rules/texts/directionOf'
import { type Font, fontText } from '../maps/drawing/fonts'

/** Relative to the font size. */
export const lineHeight = 1.22

/** Points per millimeter. */
export const millimeter = 72 / 25.4

export type Box = { left: number; top: number; width: number; height: number }

export interface Style extends Font {
  color?: string
  align?: 'left' | 'center' | 'right'
}

const ruler = createCanvas(1, 1).getContext('2d')

export function widthOf(text: string, font: Font): number {
  // Measure at a large size, because the widths of small letters are rounded.
  ruler.font = fontText({ ...font, size: 100 })
  return (ruler.measureText(text).width * font.size) / 100
}

/** Longer texts are cut off, because they don't fit on any sheet. */
const maxTextLength = 3000

/** Wraps a text between words, or within words that are longer than a line. */
export function wrap(text: string, font: Font, width: number): string[] {
  return text
    .slice(0, maxTextLength)
    .split('\n')
    .flatMap((paragraph) => {
      const lines: string[] = []
      let line = ''
      for (const word of paragraph.trim().split(/\s+/)) {
        const extended = line ? `${line} ${word}` : word
        if (widthOf(extended, font) <= width) {
          line = extended
          continue
        }
        if (line) lines.push(line)
        line = word
        while (widthOf(line, font) > width && line.length > 1) {
          let [count, tooMany] = [1, line.length]
          while (tooMany - count > 1) {
            const middle = (count + tooMany) >> 1
            if (widthOf(line.slice(0, middle), font) <= width) count = middle
            else tooMany = middle
          }
          lines.push(line.slice(0, count))
          line = line.slice(count)
        }
      }
      return [...lines, line]
    })
}

/** Writes a text into a box, with a smaller font if it doesn't fit. */
export function writeText(context: SKRSContext2D, text: string, box: Box, style: Style) {
  if (!text.trim()) return
  let size = style.size
  let lines = wrap(text, style, box.width)
  while (lines.length * size * lineHeight > Math.max(box.height, size * lineHeight) && size > 3) {
    size *= 0.95
    lines = wrap(text, { ...style, size }, box.width)
  }
  writeLines(context, lines, box, { ...style, size })
}

export function writeLines(context: SKRSContext2D, lines: string[], box: Box, style: Style) {
  const { size, color = '#1d2126', align = 'left' } = style
  context.font = fontText(style)
  context.fillStyle = color
  context.textAlign = align
  context.textBaseline = 'alphabetic'
  context.direction = directionOf(lines.join(' '))
  const x = box.left + { left: 0, center: box.width / 2, right: box.width }[align]
  for (const [index, line] of lines.entries())
    context.fillText(line, x, box.top + size * (0.96 + index * lineHeight))
}
