import layersOf from './layersOf'
import paintRaster from './paintRaster'
import readLayers from './readLayers'
import readRaster from './readRaster'

const answers = { readLayers, layersOf, readRaster, paintRaster }
export type Answers = typeof answers
export default answers
