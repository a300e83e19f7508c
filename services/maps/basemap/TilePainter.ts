import Thread from '../../thread/Thread'
import type { Handlers } from './handlers'

/**
 * Draws tiles in a separate thread, because the first one of each level takes a second, with all names in the world.
 */
export default class TilePainter extends Thread {
  constructor() {
    super('basemaps', new URL('./handlers.ts', import.meta.url), { maxMemory: 500 })
  }

  draw(...tile: Parameters<Handlers['draw']>): Promise<Uint8Array> {
    return this.call(['draw'], tile)
  }
}
