import type Block from '../Block'
import type Frame from '../Frame'
import { coordinatesOf } from '../Frame'
import type Raster from '../Raster'
import worldPopulation from './worldPopulation'

/** People per square kilometer. */
const population: Raster = {
  pixelType: 'F32',
  bands: ['Population'],
  geographic: true,
  extent: [-180, -60, 180, 84],
  pixelSize: 0.1,
  defaultRule: { rasterFunction: 'Settlement' },
  read(frame: Frame): Block {
    const { width, height } = frame
    const { longitudes, latitudes } = coordinatesOf(frame)
    const values = new Float32Array(width * height)
    const mask = new Uint8Array(width * height).fill(1)
    const grid = worldPopulation()
    let index = 0
    for (const latitude of latitudes) {
      for (const longitude of longitudes) {
        const value = grid.at(longitude, latitude)
        if (value === undefined) mask[index] = 0
        else values[index] = value
        index++
      }
    }
    return { width, height, pixelType: 'F32', bands: [values], mask }
  },
}
export default population
