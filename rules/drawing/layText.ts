import directionOf from '../texts/directionOf'
import { decorations, decorationWidth, linesOf, type VerticalAlignment } from './forms'

/** What the canvases of browsers and of the services have in common. Set the font and kerning first. */
export interface Pen {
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
export interface TextLook {
  text: string
  size: number
  /** Image pixels per screen pixel. */
  pixel: number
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
  isTurned?: boolean
}

/** Screen pixels between a text and its frame. */
const padding = 2

/** Lays out lines of text around a point. `box` is the area that they cover. */
export default function layText<Surface extends Pen>(measure: Surface, look: TextLook) {
  const { size, pixel, color, halo, background, border, isTurned } = look
  const [first = ''] = /\p{L}/u.exec(look.text) ?? []
  const lines = look.text.split(/\r?\n/).flatMap((paragraph) => {
    const direction = look.rightToLeft ? 'rtl' : directionOf(paragraph + first)
    return paragraph.split('\u2028').map((line) => ({ line, direction }))
  })
  const { fontBoundingBoxAscent: ascent, fontBoundingBoxDescent: descent } = measure.measureText('x')
  const widths = lines.map(({ line, direction }) => {
    // Letter spacing can change with the direction.
    measure.direction = direction
    return isTurned ? line.length * ascent : measure.measureText(line).width
  })
  const width = Math.max(...widths)
  const part = { left: 0, justify: 0, center: 0.5, right: 1 }[look.horizontalAlignment ?? 'center'] ?? 0.5
  const left = -width * part
  const { top, height, step } = linesOf(lines.length, { size, ascent, descent }, look.verticalAlignment)
  const room = padding * pixel
  const frame = background || border ? room + (border?.size ?? 0) / 2 : 0
  const rim = Math.max(halo?.size ?? 0, frame)

  return {
    box: [left - rim, top - rim, left + width + rim, top + height + rim] as [number, number, number, number],
    paint(pen: Surface) {
      pen.textAlign = 'left'
      pen.textBaseline = 'alphabetic'
      pen.lineJoin = 'round'
      pen.setLineDash([])
      const place = [left - room, top - room, width + 2 * room, height + 2 * room] as const
      if (background) {
        pen.fillStyle = background
        pen.fillRect(...place)
      }
      if (border) {
        pen.strokeStyle = border.color
        pen.lineWidth = border.size
        pen.strokeRect(...place)
      }
      const each = (draw: (letters: string, x: number, y: number) => void) => {
        for (const [index, { line, direction }] of lines.entries()) {
          const [x, y] = [-widths[index]! * part, top + ascent + index * step]
          pen.direction = direction
          if (!isTurned) draw(line, x, y)
          else
            for (const [at, letter] of [...line].entries()) {
              pen.save()
              pen.translate(x + at * ascent, y - ascent)
              pen.rotate(Math.PI / 2)
              draw(letter, 0, 0)
              pen.restore()
            }
        }
      }
      if (halo) {
        pen.strokeStyle = halo.color
        pen.lineWidth = 2 * halo.size
        each((letters, x, y) => pen.strokeText(letters, x, y))
      }
      if (!color) return
      pen.fillStyle = color
      each((letters, x, y) => pen.fillText(letters, x, y))
      const rise = decorations[look.decoration ?? '']
      if (rise === undefined) return
      for (const [index, width] of widths.entries()) {
        const y = top + ascent + index * step - rise * size
        pen.fillRect(-width * part, y, width, Math.max(pixel, size * decorationWidth))
      }
    },
  }
}
