import type Raster from '../Raster'
import createTownReader, { pixelSize } from './createTownReader'
import { type Cover, townExtent } from './town'

const covers: Record<Cover, [name: string, color: [number, number, number]]> = {
  street: ['Street', [120, 120, 124]],
  building: ['Building', [176, 74, 62]],
  garden: ['Garden', [172, 206, 120]],
  paved: ['Paved yard', [206, 200, 190]],
  park: ['Park', [84, 152, 84]],
  field: ['Field', [228, 214, 142]],
}
const codes = Object.fromEntries(Object.keys(covers).map((cover, index) => [cover, index + 1]))
const classes = Object.entries(covers).map(([cover, [name, color]]) => ({
  value: codes[cover],
  name,
  color,
}))

/** What covers the ground, as codes with names. */
const landCover: Raster = {
  pixelType: 'U8',
  bands: ['Class'],
  geographic: false,
  extent: townExtent,
  pixelSize,
  dataType: 'corvaneImageServiceDataTypeThematic',
  classes,
  defaultRule: {
    rasterFunction: 'Colormap',
    rasterFunctionArguments: {
      Colormap: classes.map(({ value, color }) => [value, ...color]),
      Names: Object.fromEntries(classes.map(({ value, name }) => [value, name])),
    },
  },
  read: createTownReader('U8', 1, (surface, east, north, [band], index) => {
    band[index] = codes[surface.coverAt(east, north)]
  }),
}
export default landCover
