import { createCanvas } from '@napi-rs/canvas'
import { Random } from '../database/town'

const skinColors = ['#f1c9a5', '#d9a066', '#a86b3c', '#7a4a2a']
const hairColors = ['#2b1d14', '#6b4423', '#b8843c', '#8d8d8d', '#3a2a2a']
const coatColors = ['#2f4a6d', '#5d3a5a', '#35624a', '#7a3b34', '#3f3f46']
const backgrounds = ['#cfdbe6', '#e3d9c6', '#d3e0d0', '#e0d2d8']

/** Draws a made-up person, always the same one for the same seed. */
export default function drawPortrait(seed: number): Buffer {
  const random = new Random(seed * 977)
  const [width, height] = [480, 600]
  const canvas = createCanvas(width, height)
  const context = canvas.getContext('2d')
  const drawEllipse = (color: string, x: number, y: number, radiusX: number, radiusY: number, halves = 2) => {
    context.fillStyle = color
    context.beginPath()
    context.ellipse(x, y, radiusX, radiusY, 0, halves === 1 ? Math.PI : 0, 2 * Math.PI)
    context.fill()
  }
  const [skin, hair] = [random.pick(skinColors), random.pick(hairColors)]
  const gradient = context.createLinearGradient(0, 0, width, height)
  gradient.addColorStop(0, '#ffffff')
  gradient.addColorStop(1, random.pick(backgrounds))
  context.fillStyle = gradient
  context.fillRect(0, 0, width, height)
  const isLong = random.next() < 0.5
  if (isLong) drawEllipse(hair, 240, 290, 130, 180)
  drawEllipse(skin, 240, 390, 44, 70)
  drawEllipse(random.pick(coatColors), 240, 610, 215, 190)
  drawEllipse(skin, 240, 422, 44, 30)
  drawEllipse('#00000026', 240, 396, 42, 26)
  drawEllipse(skin, 240, 270, 98, 128)
  drawEllipse(hair, 240, 222, 102, 98, 1)
  for (const x of [202, 278]) {
    drawEllipse('#ffffff', x, 272, 15, 9)
    drawEllipse('#2a2a2a', x, 272, 7, 8)
  }
  context.strokeStyle = '#00000066'
  context.lineWidth = 5
  context.beginPath()
  context.arc(240, 305, 42, 0.25 * Math.PI, 0.75 * Math.PI)
  context.stroke()
  return canvas.toBuffer('image/jpeg', 85)
}
