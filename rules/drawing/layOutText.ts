import directionOf from '../texts/directionOf'
import { decorations, decorationWidth, measureLines, type VerticalAlignment } from './forms'

/** What the canvases of browsers and of the services have in common. Set the font and kerning first. */
export interface CanvasContext {
  fillStyle: unknown
  strokeStyle: unknown
  lineWidth: number
  lineJoin: string
  textAlign: string
  textBaseline: string
  direction: string
  measureText(text: string): { width: number; fontBoundingBoxAscent: number; fontBoundingBoxDescent: number }
  fillText(text: string, x: number, y: number): void
  strokeText(text: string, x: number, y: number): void
  fillRect(x: number, y: number, width: number, height: number): void
  strokeRect(x: number, y: number, width: number, height: number): void
  setLineDash(lengths: number[]): void
  save(): void
  restore(): void
  translate(x: number, y: number): void
  rotate(angle: number): void
}

/** A text symbol with sizes in pixels of the image, and with CSS colors. */
export interface TextStyle {
  text: string
  size: number
  /** Image pixels per screen pixel. */
  pixelRatio: number
  color: string | null
  halo: { color: string; size: number } | null
  background: string | null
  border: { color: string; size: number } | null
  horizontalAlignment?: string | null
  verticalAlignment?: VerticalAlignment | null
  /** If false or missing, each paragraph follows its own first letter, or if it has none, that of the whole text. */
  rightToLeft?: boolean | null
  /** Such as "underline". */
  decoration?: string | null
  /** Rotates each letter by 90 degrees, but not the line. */
  rotatesLetters?: boolean
}

/** Screen pixels between a text and its frame. */
const padding = 2

/** Lays out lines of text around a point. `box` is the area that they cover. */
export default function layOutText<Surface extends CanvasContext>(
  measuringContext: Surface,
  style: TextStyle,
) {
  const { size, pixelRatio, color, halo, background, border, rotatesLetters } = style
  const [firstLetter = ''] = /\p{L}/u.exec(style.text) ?? []
  const lines = style.text.split(/\r?\n/).flatMap((paragraph) => {
    const direction = style.rightToLeft ? 'rtl' : directionOf(paragraph + firstLetter)
    return paragraph.split('\u2028').map((line) => ({ line, direction }))
  })
  const { fontBoundingBoxAscent: ascent, fontBoundingBoxDescent: descent } = measuringContext.measureText('x')
  const widths = lines.map(({ line, direction }) => {
    // Letter spacing can change with the direction.
    measuringContext.direction = direction
    return rotatesLetters ? line.length * ascent : measuringContext.measureText(line).width
  })
  const width = Math.max(...widths)
  const anchor = { left: 0, justify: 0, center: 0.5, right: 1 }[style.horizontalAlignment ?? 'center'] ?? 0.5
  const left = -width * anchor
  const { top, height, step } = measureLines(lines.length, { size, ascent, descent }, style.verticalAlignment)
  const inset = padding * pixelRatio
  const frameWidth = background || border ? inset + (border?.size ?? 0) / 2 : 0
  const margin = Math.max(halo?.size ?? 0, frameWidth)

  return {
    box: [left - margin, top - margin, left + width + margin, top + height + margin] as [
      number,
      number,
      number,
      number,
    ],
    paint(context: Surface) {
      context.textAlign = 'left'
      context.textBaseline = 'alphabetic'
      context.lineJoin = 'round'
      context.setLineDash([])
      const frameBox = [left - inset, top - inset, width + 2 * inset, height + 2 * inset] as const
      if (background) {
        context.fillStyle = background
        context.fillRect(...frameBox)
      }
      if (border) {
        context.strokeStyle = border.color
        context.lineWidth = border.size
        context.strokeRect(...frameBox)
      }
      const drawLines = (draw: (letters: string, x: number, y: number) => void) => {
        for (const [index, { line, direction }] of lines.entries()) {
          const [x, y] = [-widths[index]! * anchor, top + ascent + index * step]
          context.direction = direction
          if (!rotatesLetters) draw(line, x, y)
          else
            for (const [letterIndex, letter] of [...line].entries()) {
              context.save()
              context.translate(x + letterIndex * ascent, y - ascent)
              context.rotate(Math.PI / 2)
              draw(letter, 0, 0)
              context.restore()
            }
        }
      }
      if (halo) {
        context.strokeStyle = halo.color
        context.lineWidth = 2 * halo.size
        drawLines((letters, x, y) => context.strokeText(letters, x, y))
      }
      if (!color) return
      context.fillStyle = color
      drawLines((letters, x, y) => context.fillText(letters, x, y))
      const rise = decorations[style.decoration ?? '']
      if (rise === undefined) return
      for (const [index, width] of widths.entries()) {
        const y = top + ascent + index * step - rise * size
        context.fillRect(-width * anchor, y, width, Math.max(pixelRatio, size * decorationWidth))
      }
    },
  }
}
