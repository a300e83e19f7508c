import glyphs from './glyphs'
import tile from './tile'

const handlers = { tile, glyphs }
export type Handlers = typeof handlers
export default handlers
