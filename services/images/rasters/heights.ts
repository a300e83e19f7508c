import type Raster from '../Raster'
import createTownReader, { pixelSize } from './createTownReader'
import { storyHeight, townExtent } from './town'

/** Meters above sea level, measured at the roof where there is a building. */
const heights: Raster = {
  pixelType: 'F32',
  bands: ['Height'],
  geographic: false,
  extent: townExtent,
  pixelSize,
  unit: 'metres',
  dataType: 'corvaneImageServiceDataTypeElevation',
  functions: [
    { name: 'None', description: 'Elevation values', rule: { rasterFunction: 'None' } },
    {
      name: 'Shaded Relief',
      description: 'Elevation in colors, with shading',
      rule: { rasterFunction: 'ShadedRelief' },
    },
    { name: 'Hillshade', description: 'Shading only', rule: { rasterFunction: 'Hillshade' } },
    { name: 'Slope', description: 'Steepness in degrees', rule: { rasterFunction: 'Slope' } },
  ],
  read: createTownReader('F32', 1, (surface, east, north, [band], index) => {
    const stories = surface.houseAt(east, north)?.building.stories ?? 0
    band[index] = surface.groundAt(east, north) + stories * storyHeight
  }),
}
export default heights
