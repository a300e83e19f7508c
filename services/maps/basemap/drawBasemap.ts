import { type Canvas, createCanvas, loadImage } from '@napi-rs/canvas'
import Queue from '../../turns/Queue'
import type { View } from '../readMap'
import { lastLevel } from '../tileInfo'
import type { StyleName } from './styles'
import type Tiles from './Tiles'

const halfWorld = Math.PI * 6378137

/** Limits how many images are drawn at once, because large ones take memory and this thread's time. */
const queue = new Queue(2)

/** The basemap behind an image in Web Mercator, assembled from the tiles of the level that fits best. */
export default function drawBasemap(view: View, style: StyleName, tiles: Tiles): Promise<Canvas> {
  return queue.run(() => draw(view, style, tiles))
}

async function draw({ box, width, height }: View, style: StyleName, tiles: Tiles): Promise<Canvas> {
  const canvas = createCanvas(width, height)
  const context = canvas.getContext('2d')
  const resolution = (box[2] - box[0]) / width
  const level = Math.min(lastLevel, Math.max(0, Math.round(Math.log2((2 * halfWorld) / 256 / resolution))))
  const tilesPerSide = 2 ** level
  const tileWidth = (2 * halfWorld) / tilesPerSide
  const [left, right] = [box[0], box[2]].map((x) => Math.floor((x + halfWorld) / tileWidth))
  const [top, bottom] = [box[3], box[1]].map((y) =>
    Math.min(tilesPerSide - 1, Math.max(0, Math.floor((halfWorld - y) / tileWidth))),
  )
  const size = tileWidth / resolution
  for (let column = left; column <= right; column++) {
    for (let row = top; row <= bottom; row++) {
      const data = await tiles.get(style, level, row, ((column % tilesPerSide) + tilesPerSide) % tilesPerSide)
      const [x, y] = [
        (column * tileWidth - halfWorld - box[0]) / resolution,
        (box[3] - halfWorld + row * tileWidth) / resolution,
      ]
      // Rounding to whole pixels leaves no gaps between tiles.
      const [x0, y0, x1, y1] = [x, y, x + size, y + size].map(Math.round)
      context.drawImage(await loadImage(data), x0, y0, x1 - x0, y1 - y0)
    }
  }
  return canvas
}
