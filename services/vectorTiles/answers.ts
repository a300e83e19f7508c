import glyphs from './glyphs'
import tile from './tile'

const answers = { tile, glyphs }
export type Answers = typeof answers
export default answers
