import Thread from '../../thread/Thread'
import type { Part, Read } from '../../vectorTiles/drawing/readDrawing'

/** Draws vector tiles in a separate thread, because users can store any style document. */
export default class StylePainter extends Thread {
  constructor() {
    super('thumbnail painter', new URL('./answers.ts', import.meta.url), {
      memory: 300,
      limit: 30_000,
      patience: 60_000,
    })
  }

  draw(styleUrl: string, part: Part, read: Read): Promise<Uint8Array> {
    return this.call(['draw'], [styleUrl, part], { help: { read } })
  }
}
