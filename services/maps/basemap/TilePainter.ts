import Thread from '../../thread/Thread'
import type { Answers } from './answers'

/** Draws tiles in a thread of its own: the first one of a level takes a second, with all names of the world. */
export default class TilePainter extends Thread {
  constructor() {
    super('base maps', new URL('./answers.ts', import.meta.url), { memory: 500 })
  }

  draw(...tile: Parameters<Answers['draw']>): Promise<Uint8Array> {
    return this.call(['draw'], tile)
  }
}
