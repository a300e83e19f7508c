import type { SKRSContext2D } from '@napi-rs/canvas'
import { fontText } from '../drawing/fonts'
import type { View } from '../readMap'
import { lastLevel } from '../tileInfo'
import { paintLabels, paintLandAndWater } from './drawTile'
import labelsOf, { type Label } from './labels'
import styles, { type StyleName } from './styles'

const halfWorld = Math.PI * 6378137
const tileSize = 256

/**
 * Draws the basemap behind an image in Web Mercator directly, instead of assembling it from tiles. So lines are sharp
 * at any resolution, names are real text, and the edge cuts off none of them.
 */
export default function paintBasemap(context: SKRSContext2D, view: View, styleName: StyleName) {
  const { box, width, dpi } = view
  const style = styles[styleName]
  const resolution = (box[2] - box[0]) / width
  const level = levelFor((resolution * dpi) / 96)
  const worldSize = tileSize * 2 ** level
  /** Pixels of the level per unit of the map. */
  const pixelsPerUnit = worldSize / (2 * halfWorld)
  const [left, right] = [box[0], box[2]].map((x) => (x + halfWorld) * pixelsPerUnit)
  const [top, bottom] = [box[3], box[1]].map((y) => (halfWorld - y) * pixelsPerUnit)
  context.save()
  context.scale(1 / (resolution * pixelsPerUnit), 1 / (resolution * pixelsPerUnit))
  // Fill the background, so that no paper is visible between copies of the world.
  context.fillStyle = style.water
  context.fillRect(0, 0, right - left, bottom - top)
  const labels = new Map<string, Label>()
  for (let copy = Math.floor(left / worldSize); copy * worldSize < right; copy++) {
    const from = Math.max(left - copy * worldSize, 0)
    const to = Math.min(right - copy * worldSize, worldSize)
    context.save()
    context.translate(from + copy * worldSize - left, 0)
    paintLandAndWater(context, { level, left: from, top, width: to - from, height: bottom - top }, style)
    context.restore()
    const [firstRow, lastRow] = [top, bottom - 1e-6].map((y) => tileAt(y, level))
    for (let row = firstRow; row <= lastRow; row++) {
      for (let column = tileAt(from, level); column <= tileAt(to - 1e-6, level); column++) {
        for (const label of labelsOf(level, row, column)) {
          const x = label.x + copy * worldSize
          const dot = label.dot && { ...label.dot, x: label.dot.x + copy * worldSize }
          labels.set([Math.round(x), Math.round(label.y), ...label.lines].join(), { ...label, x, dot })
        }
      }
    }
  }
  const uncutLabels = [...labels.values()].filter((label) => {
    context.font = fontText(label.font)
    const lengths = label.lines.map((line) => context.measureText(line).width + line.length * label.spacing)
    const [halfWidth, halfHeight] = [
      Math.max(...lengths) / 2 + 2,
      (label.lines.length * label.font.size * 1.15) / 2,
    ]
    return (
      label.x - halfWidth > left &&
      label.x + halfWidth < right &&
      label.y - halfHeight > top &&
      label.y + halfHeight < bottom
    )
  })
  paintLabels(context, uncutLabels, style, left, top)
  context.restore()
}

/** The level at which a pixel on the screen shows about this many map units. */
function levelFor(pixelSize: number): number {
  return Math.min(lastLevel, Math.max(0, Math.round(Math.log2((2 * halfWorld) / tileSize / pixelSize))))
}

function tileAt(position: number, level: number): number {
  return Math.min(2 ** level - 1, Math.max(0, Math.floor(position / tileSize)))
}
