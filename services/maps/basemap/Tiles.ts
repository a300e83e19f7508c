import { askFor } from '../../database/askers'
import type Store from '../../stores/Store'
import type { StyleName } from './styles'
import TilePainter from './TilePainter'

/** Changes with the look of the map: tiles drawn before then no longer count. */
const edition = 2
/** New files of one run: the world has more tiles than any disk. */
const mostKept = 50_000

/** The base map's pictures; what was drawn once is kept as a file. */
export default class Tiles {
  #drawing = new Map<string, Promise<Buffer>>()
  #kept = 0
  #painter = new TilePainter()

  constructor(private store: Store) {}

  get(style: StyleName, level: number, row: number, column: number): Promise<Buffer> {
    const file = `${style}-${edition}/${level}/${column}/${row}.png`
    let tile = this.#drawing.get(file)
    if (!tile) {
      // What is kept is for everybody.
      tile = askFor(undefined, () => this.#find(file, style, level, row, column))
      this.#drawing.set(file, tile)
      tile.finally(() => this.#drawing.delete(file)).catch(() => {})
    }
    return tile
  }

  async #find(file: string, ...tile: [style: StyleName, level: number, row: number, column: number]) {
    const kept = await this.store.get(file).catch(() => undefined)
    return kept?.data ?? this.#draw(file, ...tile)
  }

  /** Whoever asks for the first tile finds the names of the world read. */
  start() {
    this.#painter.start()
  }

  close(): Promise<void> {
    return this.#painter.close()
  }

  async #draw(file: string, style: StyleName, level: number, row: number, column: number): Promise<Buffer> {
    const data = Buffer.from(await this.#painter.draw(level, row, column, style))
    if (this.#kept++ >= mostKept) return data
    try {
      await this.store.put({ [file]: { data } })
    } catch (error) {
      console.error(`The tile can't be kept: ${(error as Error).message}`)
    }
    return data
  }
}
