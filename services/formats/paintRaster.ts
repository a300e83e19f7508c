import type { View } from '../maps/readMap'
import ServiceFault from '../ServiceFault'
import type GeoRaster from './GeoRaster'
import { valueAt } from './GeoRaster'

type Color = [red: number, green: number, blue: number, alpha: number]

/** The colors from zero to the largest value, in even steps. */
const ramp: Color[] = [
  [255, 240, 170, 0],
  [254, 204, 92, 190],
  [253, 141, 60, 210],
  [227, 50, 40, 225],
  [128, 0, 60, 240],
]
const earthRadius = 6378137

/** Draws the pixels of a raster in web Mercator. Cells without a positive value stay transparent. */
export default function paintRaster(raster: GeoRaster, view: View): Uint8ClampedArray {
  const { box, width, height, reference } = view
  if (!reference.webMercator && !reference.geographic)
    throw new ServiceFault(400, 'Rasters can only be shown on maps in Web Mercator or in degrees.')
  let maxValue = 0
  for (let index = 0; index < raster.values.length; index++)
    maxValue = Math.max(maxValue, raster.values[index])
  const pixels = new Uint8ClampedArray(new SharedArrayBuffer(width * height * 4))
  for (let row = 0; row < height; row++) {
    const north = box[3] - ((row + 0.5) * (box[3] - box[1])) / height
    const y = reference.geographic ? earthRadius * Math.atanh(Math.sin((north * Math.PI) / 180)) : north
    for (let column = 0; column < width; column++) {
      const east = box[0] + ((column + 0.5) * (box[2] - box[0])) / width
      const x = reference.geographic ? (east * Math.PI * earthRadius) / 180 : east
      const value = valueAt(raster, x, y)
      if (value && value > 0) pixels.set(colorOf(value / maxValue), (row * width + column) * 4)
    }
  }
  return pixels
}

function colorOf(fraction: number): number[] {
  const position = fraction * (ramp.length - 1)
  const lower = Math.min(ramp.length - 2, Math.floor(position))
  return ramp[lower].map((band, index) => band + (ramp[lower + 1][index] - band) * (position - lower))
}
