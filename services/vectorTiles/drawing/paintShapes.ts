import type { SKRSContext2D } from '@napi-rs/canvas'
import type { PlacedTile } from './loadVectorTiles'
import type StyleLayer from './StyleLayer'

/**
 * Fills or strokes the features of a style layer in a tile. `pixelRatio` is the number of image pixels per screen
 * pixel.
 */
export default function paintShapes(
  context: SKRSContext2D,
  layer: StyleLayer,
  tile: PlacedTile,
  pixelRatio: number,
) {
  const features = tile.featuresOf(layer)
  if (!features.length) return
  const [left, top, right, bottom] = tile.box
  context.save()
  context.beginPath()
  context.rect(left, top, right - left, bottom - top)
  context.clip()
  for (const feature of features) {
    context.beginPath()
    for (const line of tile.linesOf(feature)) {
      for (const [index, [x, y]] of line.entries()) {
        if (index) context.lineTo(x, y)
        else context.moveTo(x, y)
      }
    }
    const color = (name: string) => String(layer.value(name, feature) ?? 'transparent')
    context.globalAlpha = layer.value<number>(`${layer.type}-opacity`, feature)
    if (layer.type === 'fill') {
      context.fillStyle = color('fill-color')
      context.fill('evenodd')
      const outline = layer.value('fill-outline-color', feature)
      if (!outline) continue
      context.strokeStyle = String(outline)
      context.lineWidth = pixelRatio
    } else {
      const width = layer.value<number>('line-width', feature) * pixelRatio
      context.strokeStyle = color('line-color')
      context.lineWidth = width
      context.lineCap = layer.value('line-cap', feature)
      context.lineJoin = layer.value('line-join', feature)
      context.setLineDash(
        (layer.value<number[]>('line-dasharray', feature) ?? []).map((dash) => dash * width),
      )
    }
    context.stroke()
  }
  context.restore()
}
