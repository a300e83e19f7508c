import Thread from '../../thread/Thread'
import type { FetchUrl, ImageView } from '../../vectorTiles/drawing/loadVectorTiles'

/** Draws vector tiles in a separate thread, because users can store any style document. */
export default class StylePainter extends Thread {
  constructor() {
    super('thumbnail painter', new URL('./handlers.ts', import.meta.url), {
      maxMemory: 300,
      taskTimeout: 30_000,
      idleTimeout: 60_000,
    })
  }

  draw(styleUrl: string, view: ImageView, read: FetchUrl): Promise<Uint8Array> {
    return this.call(['draw'], [styleUrl, view], { callbacks: { read } })
  }
}
