import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas'
import type GeoRaster from '../formats/GeoRaster'
import { valueAt } from '../formats/GeoRaster'
import type { View } from '../maps/readMap'
import ServiceFault from '../ServiceFault'

type Colour = [red: number, green: number, blue: number, alpha: number]

/** From nothing to the largest value, at even steps. */
const ramp: Colour[] = [
  [255, 240, 170, 0],
  [254, 204, 92, 190],
  [253, 141, 60, 210],
  [227, 50, 40, 225],
  [128, 0, 60, 240],
]
const radius = 6378137

/** Lays a raster in web Mercator on a picture; what is nothing stays clear. */
export default function drawRaster(context: SKRSContext2D, raster: GeoRaster, view: View) {
  const { box, width, height, reference } = view
  if (!reference.webMercator && !reference.geographic)
    throw new ServiceFault(400, 'A raster shows on maps in web Mercator or in degrees only.')
  let most = 0
  for (let index = 0; index < raster.values.length; index++) most = Math.max(most, raster.values[index])
  const canvas = createCanvas(width, height)
  const picture = canvas.getContext('2d').createImageData(width, height)
  for (let row = 0; row < height; row++) {
    const north = box[3] - ((row + 0.5) * (box[3] - box[1])) / height
    const y = reference.geographic ? radius * Math.atanh(Math.sin((north * Math.PI) / 180)) : north
    for (let column = 0; column < width; column++) {
      const east = box[0] + ((column + 0.5) * (box[2] - box[0])) / width
      const x = reference.geographic ? (east * Math.PI * radius) / 180 : east
      const value = valueAt(raster, x, y)
      if (value && value > 0) picture.data.set(colourOf(value / most), (row * width + column) * 4)
    }
  }
  canvas.getContext('2d').putImageData(picture, 0, 0)
  context.drawImage(canvas, 0, 0)
}

function colourOf(part: number): number[] {
  const place = part * (ramp.length - 1)
  const lower = Math.min(ramp.length - 2, Math.floor(place))
  return ramp[lower].map((band, index) => band + (ramp[lower + 1][index] - band) * (place - lower))
}
