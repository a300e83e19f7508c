import { encodeSync } from '../encode'
import drawTile from './drawTile'
import { towns } from './labels'

// Load the towns before anyone waits for the first tile.
towns()

const handlers = {
  draw: (...tile: Parameters<typeof drawTile>): Uint8Array => encodeSync(drawTile(...tile), 'image/png'),
}
export type Handlers = typeof handlers
export default handlers
