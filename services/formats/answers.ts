import paintRaster from './paintRaster'
import readLayers from './readLayers'
import readRaster from './readRaster'

const answers = { readLayers, readRaster, paintRaster }
export type Answers = typeof answers
export default answers
