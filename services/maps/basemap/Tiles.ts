import { randomBytes } from 'node:crypto'
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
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

  constructor(private folder: string) {}

  get(style: StyleName, level: number, row: number, column: number): Promise<Buffer> {
    const file = join(this.folder, `${style}-${edition}`, `${level}`, `${column}`, `${row}.png`)
    let tile = this.#drawing.get(file)
    if (!tile) {
      tile = readFile(file).catch(() => this.#draw(file, style, level, row, column))
      this.#drawing.set(file, tile)
      tile.finally(() => this.#drawing.delete(file)).catch(() => {})
    }
    return tile
  }

  async #draw(file: string, style: StyleName, level: number, row: number, column: number): Promise<Buffer> {
    const data = await encode(drawTile(level, row, column, style))
    if (this.#kept++ >= mostKept) return data
    try {
      await mkdir(dirname(file), { recursive: true })
      // Nobody reads half a file.
      const unfinished = `${file}.${randomBytes(4).toString('hex')}`
      await writeFile(unfinished, data)
      await rename(unfinished, file)
    } catch (error) {
      console.error(`The tile can't be kept: ${(error as Error).message}`)
    }
    return data
  }
}
