import type { SKRSContext2D } from '@napi-rs/canvas'
import { type Box, writeLines } from './typeset'

const ink = '#1d2126'

/** An arrow that is half dark and half light, as on old charts. It points to where north is at the map's center. */
export default function drawNorthArrow(context: SKRSContext2D, box: Box, degrees: number) {
  const { left, top, width, height } = box
  const halfWidth = Math.min(width, height * 0.7) / 2
  const size = height * 0.27
  context.save()
  context.translate(left + width / 2, top + height / 2)
  context.rotate((degrees * Math.PI) / 180)
  const letterBox = { left: -width / 2, top: -height / 2 - size * 0.12, width, height: size }
  writeLines(context, ['N'], letterBox, { size, bold: true, align: 'center' })
  const [tip, foot, notch] = [-height / 2 + size * 1.08, height / 2, height * 0.36]
  context.lineWidth = 0.6
  context.lineJoin = 'round'
  context.strokeStyle = ink
  for (const side of [-1, 1]) {
    context.beginPath()
    context.moveTo(0, tip)
    context.lineTo(side * halfWidth * 0.72, foot)
    context.lineTo(0, notch)
    context.closePath()
    context.fillStyle = side < 0 ? ink : 'white'
    context.fill()
    context.stroke()
  }
  context.restore()
}
