import { encodeHere } from '../encode'
import drawTile from './drawTile'

const answers = {
  draw: (...tile: Parameters<typeof drawTile>): Uint8Array => encodeHere(drawTile(...tile), 'image/png'),
}
export type Answers = typeof answers
export default answers
