import { toDegrees } from '../database/town'
import type GeoRaster from '../formats/GeoRaster'
import toMercator from '../geometry/toMercator'

const [width, height] = [500, 400]
/** Meters between neighboring values. */
const step = 10

let cachedRaster: GeoRaster | undefined

/** The elevation of the sample town, which rises from a creek in the west. */
export default function getGroundRaster(): GeoRaster {
  cachedRaster ??= createRaster()
  return cachedRaster
}

function createRaster(): GeoRaster {
  const values = new Float32Array(width * height)
  for (let index = 0; index < values.length; index++) {
    const east = ((index % width) + 0.5 - width / 2) * step
    const north = (height / 2 - Math.floor(index / width) - 0.5) * step
    const valley = 26 * (1 - Math.exp(-(((east + 1900 + 200 * Math.sin(north / 500)) / 1400) ** 2)))
    const hills = 6 * Math.sin(east / 610 + north / 900) + 4 * Math.sin(north / 420 - east / 1300)
    values[index] = 352 + valley + hills
  }
  const [left, top] = toMercator(toDegrees((-width / 2) * step, (height / 2) * step))
  const [right, bottom] = toMercator(toDegrees((width / 2) * step, (-height / 2) * step))
  const cellSize: [number, number] = [(right - left) / width, (top - bottom) / height]
  return { values, width, height, cellSize, corner: [left, top], wkid: 3857 }
}
