import type { ServiceEntry } from '../../catalog/types'
import type Raster from '../Raster'
import aerial from './aerial'
import daylight from './daylight'
import heights from './heights'
import landCover from './landCover'
import population from './population'
import runoff from './runoff'

export type RasterName = NonNullable<ServiceEntry['raster']>

const rasters: Record<RasterName, Raster> = { aerial, daylight, heights, landCover, population, runoff }
export default rasters
