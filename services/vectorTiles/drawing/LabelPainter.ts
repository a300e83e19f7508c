import type { Image, SKRSContext2D } from '@napi-rs/canvas'
import CollisionIndex, { type Box } from '../../../rules/labels/CollisionIndex'
import { fontText } from '../../maps/drawing/fonts'
import type { PlacedTile } from './loadVectorTiles'
import type StyleLayer from './StyleLayer'

export interface Sprite {
  icons: Record<string, { x: number; y: number; width: number; height: number; pixelRatio?: number }>
  image: Image
}

type Feature = ReturnType<PlacedTile['featuresOf']>[number]

/** The offset of a text's center from its point, in halves of the text's width and height. */
const anchors: Record<string, [x: number, y: number]> = {
  center: [0, 0],
  left: [1, 0],
  right: [-1, 0],
  top: [0, 1],
  bottom: [0, -1],
  'top-left': [1, 1],
  'top-right': [-1, 1],
  'bottom-left': [1, -1],
  'bottom-right': [-1, -1],
}

/** Draws labels and icons without overlaps. The first ones keep their positions. */
export default class LabelPainter {
  #collisions = new CollisionIndex()

  constructor(
    private context: SKRSContext2D,
    private sprite: Sprite | null,
    private pixelRatio: number,
    private size: { width: number; height: number },
  ) {}

  paint(layer: StyleLayer, tile: PlacedTile) {
    const isAlongLine = layer.value<string>('symbol-placement') !== 'point'
    for (const feature of tile.featuresOf(layer)) {
      for (const line of tile.linesOf(feature)) {
        const positions = isAlongLine
          ? [0.5, 0.3, 0.7].map((part) => pointOnLine(line, part))
          : [{ x: line[0][0], y: line[0][1], angle: 0, length: Infinity }]
        positions.some((position) => tile.contains(position) && this.#placeLabel(layer, feature, position))
      }
    }
  }

  /** Returns whether there was room. */
  #placeLabel(
    layer: StyleLayer,
    feature: Feature,
    { x, y, angle, length }: ReturnType<typeof pointOnLine>,
  ): boolean {
    const { context, pixelRatio, sprite, size } = this
    const value = <T>(name: string) => layer.value<T>(name, feature)
    const text = textOf(value('text-field'), feature, value('text-transform'))
    const fontSize = value<number>('text-size') * pixelRatio
    const names = value<string[]>('text-font').join(' ')
    context.font = fontText({
      size: fontSize,
      bold: /bold|medium/i.test(names),
      italic: /italic|oblique/i.test(names),
    })
    const spacing = value<number>('text-letter-spacing') * fontSize
    context.letterSpacing = `${spacing}px`
    const widthOf = (line: string) => context.measureText(line).width
    const lines = wrapText(
      text,
      length < Infinity ? Infinity : value<number>('text-max-width') * fontSize,
      widthOf,
    )
    const [width, height] = [Math.max(...lines.map(widthOf)), lines.length * fontSize * 1.2]
    if (width > length) return false
    const [anchorX, anchorY] = anchors[value<string>('text-anchor')] ?? anchors.center
    const [dx, dy] = value<[number, number]>('text-offset')
    const center = [x + (anchorX * width) / 2 + dx * fontSize, y + (anchorY * height) / 2 + dy * fontSize]
    const [cos, sin] = [Math.abs(Math.cos(angle)), Math.abs(Math.sin(angle))]
    const [halfWidth, halfHeight] = [(width * cos + height * sin) / 2, (width * sin + height * cos) / 2]
    const icon = sprite?.icons[String(value('icon-image') ?? '')]
    const iconRadius = icon ? (icon.width / (icon.pixelRatio ?? 1) / 4) * pixelRatio : 0
    const box: Box = [
      Math.min(center[0] - halfWidth, x - iconRadius),
      Math.min(center[1] - halfHeight, y - iconRadius),
      Math.max(center[0] + halfWidth, x + iconRadius),
      Math.max(center[1] + halfHeight, y + iconRadius),
    ]
    const isOutside = box[0] < 0 || box[1] < 0 || box[2] > size.width || box[3] > size.height
    if (isOutside || this.#collisions.has(box)) return false
    this.#collisions.add(box)

    if (icon) {
      const iconWidth = (icon.width / (icon.pixelRatio ?? 1)) * value<number>('icon-size') * pixelRatio
      const iconHeight = (iconWidth * icon.height) / icon.width
      const { x: left, y: top, width, height } = icon
      context.drawImage(
        sprite!.image,
        left,
        top,
        width,
        height,
        x - iconWidth / 2,
        y - iconHeight / 2,
        iconWidth,
        iconHeight,
      )
    }
    context.save()
    context.translate(center[0], center[1])
    context.rotate(angle)
    context.textAlign = 'center'
    context.textBaseline = 'middle'
    context.lineJoin = 'round'
    context.lineWidth = value<number>('text-halo-width') * 2 * pixelRatio
    context.strokeStyle = String(value('text-halo-color'))
    context.fillStyle = String(value('text-color'))
    for (const [index, line] of lines.entries()) {
      const offsetY = (index - (lines.length - 1) / 2) * fontSize * 1.2
      if (context.lineWidth) context.strokeText(line, spacing / 2, offsetY)
      context.fillText(line, spacing / 2, offsetY)
    }
    context.restore()
    context.letterSpacing = '0px'
    return true
  }
}

/** Older styles write field names in braces. */
function textOf(template: unknown, { properties }: Feature, transform: string): string {
  const text = String(template ?? '').replace(/\{([^{}]+)\}/g, (_, name) => String(properties[name] ?? ''))
  if (transform === 'uppercase') return text.toUpperCase()
  return transform === 'lowercase' ? text.toLowerCase() : text
}

function wrapText(text: string, maxWidth: number, widthOf: (line: string) => number): string[] {
  return text.split('\n').flatMap((part) => {
    const lines: string[] = []
    for (const word of part.split(' ')) {
      const longer = lines.length ? `${lines[lines.length - 1]} ${word}` : word
      if (lines.length && widthOf(longer) <= maxWidth) lines[lines.length - 1] = longer
      else lines.push(word)
    }
    return lines
  })
}

/** The point at a fraction of a line's length, with the angle at which a text is readable there. */
function pointOnLine(line: [number, number][], fraction: number) {
  const lengths = line.slice(1).map(([x, y], i) => Math.hypot(x - line[i][0], y - line[i][1]))
  const length = lengths.reduce((sum, part) => sum + part, 0)
  let rest = length * fraction
  let index = 0
  while (index < lengths.length - 1 && rest > lengths[index]) rest -= lengths[index++]
  const [[ax, ay], [bx, by]] = [line[index], line[index + 1] ?? line[index]]
  const part = lengths[index] ? rest / lengths[index] : 0
  const angle = Math.atan2(by - ay, bx - ax)
  const isUpsideDown = Math.abs(angle) > Math.PI / 2 + 1e-6
  return {
    x: ax + (bx - ax) * part,
    y: ay + (by - ay) * part,
    length,
    angle: isUpsideDown ? angle - Math.sign(angle) * Math.PI : angle,
  }
}
