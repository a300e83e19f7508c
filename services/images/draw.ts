import { type Canvas, createCanvas } from '@napi-rs/canvas'
import type { View } from '../maps/readMap'
import { paint } from './colours'
import type Raster from './Raster'

const radius = 6378137

/** Longitudes of a picture's columns and latitudes of its rows, from one before the first to one after the last. */
function placesOf({ box, reference, width, height }: View): { longitudes: number[]; latitudes: number[] } {
  const [xmin, ymin, xmax, ymax] = box
  const xs = Array.from({ length: width + 2 }, (_, column) => xmin + ((column - 0.5) * (xmax - xmin)) / width)
  const ys = Array.from({ length: height + 2 }, (_, row) => ymax - ((row - 0.5) * (ymax - ymin)) / height)
  if (reference.geographic) return { longitudes: xs, latitudes: ys }
  return {
    longitudes: xs.map((x) => ((x / radius) * 180) / Math.PI),
    latitudes: ys.map((y) => ((2 * Math.atan(Math.exp(y / radius)) - Math.PI / 2) * 180) / Math.PI),
  }
}

/** Draws values as coloured hills, lit from the north-west; the view is in web Mercator or in degrees. */
export default function draw(raster: Raster, view: View): Canvas {
  const { longitudes, latitudes } = placesOf(view)
  const { width, height } = view
  const span = width + 2
  // The heights are logarithms: towns differ by their powers of ten.
  const heights = new Float32Array(span * (height + 2))
  for (const [row, latitude] of latitudes.entries()) {
    for (const [column, longitude] of longitudes.entries())
      heights[row * span + column] = Math.log((raster.at(longitude, latitude) ?? 0) + 1)
  }
  const canvas = createCanvas(width, height)
  const context = canvas.getContext('2d')
  const picture = context.createImageData(width, height)
  // A slope looks as steep from afar as from near.
  const steepness = 0.12 / Math.abs(longitudes[1] - longitudes[0])
  for (let row = 0; row < height; row++) {
    for (let column = 0; column < width; column++) {
      const at = (row + 1) * span + column + 1
      const slope = heights[at + 1] - heights[at - 1] + heights[at + span] - heights[at - span]
      const light = 1 + 0.3 * Math.tanh(slope * steepness)
      paint(picture.data, (row * width + column) * 4, Math.exp(heights[at]) - 1, light)
    }
  }
  context.putImageData(picture, 0, 0)
  return canvas
}
