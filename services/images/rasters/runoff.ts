import type Raster from '../Raster'
import createTownReader, { pixelSize } from './createTownReader'
import { townExtent } from './town'

const step = 20

/** Where rain flows over the ground, and how fast, in meters per second to the east and north. */
const runoff: Raster = {
  pixelType: 'F32',
  bands: ['U', 'V'],
  geographic: false,
  extent: townExtent,
  pixelSize,
  unit: 'corvaneMetersPerSecond',
  dataType: 'corvaneImageServiceDataTypeVector-UV',
  read: createTownReader('F32', 2, (surface, east, north, [u, v], index) => {
    const x = (surface.groundAt(east - step, north) - surface.groundAt(east + step, north)) / (2 * step)
    const y = (surface.groundAt(east, north - step) - surface.groundAt(east, north + step)) / (2 * step)
    // The speed of a thin sheet of water grows with the square root of the slope.
    const speed = 4.9 / Math.sqrt(Math.hypot(x, y) || 1)
    u[index] = x * speed
    v[index] = y * speed
  }),
}
export default runoff
