import Thread from '../../thread/Thread'
import type { Answers } from './answers'

/**
 * Draws tiles in a separate thread, because the first one of each level takes a second, with all names in the world.
 */
export default class TilePainter extends Thread {
  constructor() {
    super('base maps', new URL('./answers.ts', import.meta.url), { memory: 500 })
  }

  draw(...tile: Parameters<Answers['draw']>): Promise<Uint8Array> {
    return this.call(['draw'], tile)
  }
}
