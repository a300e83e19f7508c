import { addMargin, coordinatesOf } from '../Frame'
import type { Color, RasterFunction } from './RasterFunction'

/** The number of people per square kilometer from which each color applies. Colors in between are blended. */
const classes: [from: number, color: Color, alpha: number][] = [
  [0.3, [255, 247, 200], 0],
  [5, [254, 224, 140], 165],
  [25, [253, 174, 80], 205],
  [100, [238, 110, 65], 225],
  [400, [196, 48, 84], 238],
  [1500, [120, 22, 108], 248],
  [6000, [44, 8, 84], 255],
]
const steps = classes.map(([from]) => Math.log(from))

/** People per square kilometer as colored hills, lit from the northwest. */
const Settlement: RasterFunction = (input) => ({
  bands: ['Red', 'Green', 'Blue'],
  range: [0, 255],
  legend: {
    kind: 'classes',
    entries: classes
      .slice(1)
      .map(([from, color, alpha]) => ({ label: from.toLocaleString('en-US'), color, alpha: alpha / 255 })),
  },
  read: (frame) => {
    const { width, height } = frame
    const padded = input.read(addMargin(frame))
    const rowLength = padded.width
    // Heights are logarithms, because the densities of towns differ by orders of magnitude.
    const heights = Float32Array.from(padded.bands[0], (value) => Math.log(value + 1))
    const { longitudes } = coordinatesOf({ ...frame, width: 2 * width, height: 1 })
    // Slopes look equally steep at every zoom level.
    const steepness = 0.06 / Math.abs(longitudes[1] - longitudes[0])
    const bands = [0, 1, 2].map(() => new Uint8Array(width * height))
    const alpha = new Uint8Array(width * height)
    for (let row = 0; row < height; row++) {
      for (let column = 0; column < width; column++) {
        const center = (row + 1) * rowLength + column + 1
        const value = Math.log(padded.bands[0][center])
        if (!(value > steps[0])) continue
        let next = steps.findIndex((step) => step > value)
        if (next < 0) next = steps.length - 1
        const fraction = Math.min(1, (value - steps[next - 1]) / (steps[next] - steps[next - 1]))
        const [[, from, fromAlpha], [, to, toAlpha]] = [classes[next - 1], classes[next]]
        const slope =
          heights[center + 1] -
          heights[center - 1] +
          heights[center + rowLength] -
          heights[center - rowLength]
        const light = 1 + 0.3 * Math.tanh(slope * steepness)
        const index = row * width + column
        for (let band = 0; band < 3; band++)
          bands[band][index] = Math.min(255, (from[band] + (to[band] - from[band]) * fraction) * light)
        alpha[index] = fromAlpha + (toAlpha - fromAlpha) * fraction
      }
    }
    return { width, height, pixelType: 'U8', bands, mask: null, alpha }
  },
})
export default Settlement
