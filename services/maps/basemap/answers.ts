import { encodeHere } from '../encode'
import drawTile from './drawTile'
import { towns } from './labels'

// Load the towns before anyone waits for the first tile.
towns()

const answers = {
  draw: (...tile: Parameters<typeof drawTile>): Uint8Array => encodeHere(drawTile(...tile), 'image/png'),
}
export type Answers = typeof answers
export default answers
