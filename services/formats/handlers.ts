import layersOf from './layersOf'
import paintRaster from './paintRaster'
import readLayers from './readLayers'
import readRaster from './readRaster'

const handlers = { readLayers, layersOf, readRaster, paintRaster }
export type Handlers = typeof handlers
export default handlers
