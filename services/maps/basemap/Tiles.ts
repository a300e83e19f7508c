import { askFor } from '../../database/askers'
import type Store from '../../stores/Store'
import encode from '../encode'
import drawTile from './drawTile'
import type { StyleName } from './styles'

/** Changes with the look of the map: tiles drawn before then no longer count. */
const edition = 1
/** New files of one run: the world has more tiles than any disk. */
const mostKept = 50_000

/** The base map's pictures; what was drawn once is kept as a file. */
export default class Tiles {
  #drawing = new Map<string, Promise<Buffer>>()
  #kept = 0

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

  async #draw(file: string, style: StyleName, level: number, row: number, column: number): Promise<Buffer> {
    const data = await encode(drawTile(level, row, column, style))
    if (this.#kept++ >= mostKept) return data
    try {
      await this.store.put({ [file]: { data } })
    } catch (error) {
      console.error(`The tile can't be kept: ${(error as Error).message}`)
    }
    return data
  }
}
