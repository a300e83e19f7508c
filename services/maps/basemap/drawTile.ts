import { type Canvas, createCanvas, type SKRSContext2D } from '@napi-rs/canvas'
import { fontText } from '../drawing/fonts'
import clip from './clip'
import drawLights from './drawLights'
import drawTown from './drawTown'
import { type Box, type BoxedLine, countryGroups, detailOf } from './geodata'
import labelsOf, { type Label } from './labels'
import styles, { type Style, type StyleName } from './styles'

/** A section of the world, in pixels of a level. */
export interface Section {
  level: number
  left: number
  top: number
  width: number
  height: number
}

/** Draws a tile of a basemap: water, land, borders, and names. */
export default function drawTile(level: number, row: number, column: number, styleName: StyleName): Canvas {
  const size = 256
  const canvas = createCanvas(size, size)
  const context = canvas.getContext('2d')
  const style = styles[styleName]
  const [left, top] = [column * size, row * size]
  paintLandAndWater(context, { level, left, top, width: size, height: size }, style)
  paintLabels(context, labelsOf(level, row, column), style, left, top)
  return canvas
}

export function paintLandAndWater(context: SKRSContext2D, section: Section, style: Style) {
  const { level, left, top, width, height } = section
  const scale = 256 * 2 ** level
  // Lines just outside the image reach into it with their strokes.
  const margin = 24
  const box = [left - margin, top - margin, left + width + margin, top + height + margin].map(
    (side) => side / scale,
  ) as Box
  const detail = detailOf(level)
  const findNear = (items: BoxedLine[]) =>
    items.filter(
      ({ box: [left, top, right, bottom] }) =>
        left < box[2] && right > box[0] && top < box[3] && bottom > box[1],
    )

  context.fillStyle = style.water
  context.fillRect(0, 0, width, height)
  context.lineJoin = context.lineCap = 'round'

  const coasts = findNear(detail.coasts)
  const shoreScale = Math.min(1, 0.35 + level * 0.12)
  trace(coasts)
  for (const [index, width] of [22, 13, 6].entries()) stroke(style.shore[index], width * shoreScale)

  paintLand(detail.land)
  const lakes = findNear(detail.lakes)
  if (lakes.length) {
    fill(lakes, style.water)
    const shores = findNear(detail.lakeShores)
    context.save()
    context.clip()
    trace([...shores, ...lakes])
    for (const [index, width] of [22, 13, 6].entries()) stroke(style.shore[index], width * shoreScale)
    stroke(style.coast, 0.8)
    context.restore()
    paintLand(detail.lakeLand)
    trace(shores)
    stroke(style.coast, 0.8)
  }

  if (style.lights) drawLights(context, section, style.lights)
  drawTown(context, section, style.town)

  if (level >= 7) {
    trace(findNear(detail.counties))
    stroke(style.county, 0.8)
  }
  if (level >= 3) {
    trace(findNear(detail.states))
    context.setLineDash(level >= 5 ? [5, 2.5] : [])
    stroke(style.state, level >= 5 ? 1 : 0.6)
    context.setLineDash([])
  }
  trace(findNear(detail.borders))
  if (level >= 3) stroke(style.borderBand, Math.min(8, 1.5 + level))
  stroke(style.border, level >= 5 ? 1.2 : 0.8)
  trace(coasts)
  stroke(style.coast, level >= 4 ? 0.9 : 0.6)

  function paintLand(land: BoxedLine[]) {
    fill(findNear(land), style.land)
    if (!style.countries) return
    context.save()
    context.clip('evenodd')
    for (const [index, group] of countryGroups(level, style.countries.length).entries())
      fill(findNear(group), style.countries[index])
    context.restore()
  }

  function fill(items: BoxedLine[], color: string) {
    context.beginPath()
    for (const { line } of items) {
      const points = clip(line, box)
      for (let i = 0; i < points.length; i += 2) {
        const [x, y] = [points[i] * scale - left, points[i + 1] * scale - top]
        if (i) context.lineTo(x, y)
        else context.moveTo(x, y)
      }
      context.closePath()
    }
    context.fillStyle = color
    context.fill('evenodd')
  }

  function trace(items: BoxedLine[]) {
    context.beginPath()
    for (const { line } of items) {
      let isDrawing = false
      for (let i = 2; i < line.length; i += 2) {
        const [ax, ay, bx, by] = [line[i - 2], line[i - 1], line[i], line[i + 1]]
        const isOutside =
          (ax < box[0] && bx < box[0]) ||
          (ax > box[2] && bx > box[2]) ||
          (ay < box[1] && by < box[1]) ||
          (ay > box[3] && by > box[3])
        if (isOutside || (isSeam(ax) && isSeam(bx))) {
          isDrawing = false
          continue
        }
        if (!isDrawing) context.moveTo(ax * scale - left, ay * scale - top)
        context.lineTo(bx * scale - left, by * scale - top)
        isDrawing = true
      }
    }
  }

  function stroke(color: string, width: number) {
    context.strokeStyle = color
    context.lineWidth = width
    context.stroke()
  }
}

/** The world is cut open at the date line, so there is no coast. */
function isSeam(x: number): boolean {
  return Math.abs(x - Math.round(x)) < 1e-6
}

export function paintLabels(
  context: SKRSContext2D,
  labels: Label[],
  style: Style,
  left: number,
  top: number,
) {
  for (const label of labels) {
    if (!(style.hidesTowns && label.dot)) drawLabel(context, label, style, left, top)
  }
}

function drawLabel(context: SKRSContext2D, label: Label, style: Style, left: number, top: number) {
  const { dot, font, lines } = label
  if (dot) {
    context.beginPath()
    context.arc(dot.x - left, dot.y - top, dot.radius, 0, 2 * Math.PI)
    context.fillStyle = dot.isRing ? style.halo : style.dot
    context.strokeStyle = dot.isRing ? style.capital : style.halo
    context.lineWidth = dot.isRing ? 1.5 : 1
    if (!dot.isRing) context.stroke()
    context.fill()
    if (dot.isRing) context.stroke()
  }
  context.font = fontText(font)
  context.letterSpacing = `${label.spacing}px`
  context.textAlign = 'center'
  context.textBaseline = 'middle'
  context.strokeStyle = style.halo
  context.fillStyle = style[label.color] as string
  context.lineWidth = 3
  lines.forEach((line, index) => {
    const x = label.x - left + label.spacing / 2
    const y = label.y - top + (index - (lines.length - 1) / 2) * font.size * 1.15
    if (label.color !== 'sea') context.strokeText(line, x, y)
    context.fillText(line, x, y)
  })
  context.letterSpacing = '0px'
}
