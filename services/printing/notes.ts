import type { SKRSContext2D } from '@napi-rs/canvas'
import { type Box, lineHeight, widthOf, wrap, writeLines } from './typeset'

/** Writes a note as on the screen: small, in a lower corner of the map, and legible on any background. */
function writeNote(
  context: SKRSContext2D,
  text: string,
  map: Box,
  { color, isLeft, isMirrored }: { color: string; isLeft: boolean; isMirrored: boolean },
) {
  const size = Math.min(7, map.width / 25)
  const lines = wrap(text, { size }, map.width * 0.48)
  const width = Math.max(...lines.map((line) => widthOf(line, { size }))) + size
  const height = lines.length * size * lineHeight + size * 0.4
  const left = isLeft !== isMirrored ? map.left : map.left + map.width - width
  const top = map.top + map.height - height
  context.fillStyle = 'rgba(255,255,255,0.82)'
  context.fillRect(left, top, width, height)
  const textBox = { left: left + size / 2, top: top + size * 0.2, width: width - size, height }
  writeLines(context, lines, textBox, { size, color, align: isMirrored ? 'right' : 'left' })
}

export function writeSources(context: SKRSContext2D, sources: string[], map: Box, isMirrored: boolean) {
  writeNote(context, sources.join('; '), map, { color: '#3a4048', isLeft: false, isMirrored })
}

export function writeMissing(context: SKRSContext2D, notes: string[], map: Box, isMirrored: boolean) {
  if (notes.length) writeNote(context, notes.join('\n'), map, { color: '#a01c1c', isLeft: true, isMirrored })
}
