import Thread from '../../thread/Thread'
import type { Part, Read } from '../../vectorTiles/drawing/readDrawing'

/** Draws vector tiles: people store style documents that say any number of things. */
export default class StylePainter extends Thread {
  constructor() {
    super('painter of thumbnails', new URL('./answers.ts', import.meta.url), {
      memory: 300,
      limit: 30_000,
      patience: 60_000,
    })
  }

  draw(styleUrl: string, part: Part, read: Read): Promise<Uint8Array> {
    return this.call(['draw'], [styleUrl, part], { help: { read } })
  }
}
