import type Database from '../database/Database'
import type { ServiceCall } from '../layers/layerOperation'
import type Imagery from './Imagery'
import type Raster from './Raster'
import type { RasterName } from './rasters'

/** A request to an image service. */
export interface ImageCall extends ServiceCall {
  database: Database
  imagery: Imagery
  name: RasterName
  raster: Raster
}
