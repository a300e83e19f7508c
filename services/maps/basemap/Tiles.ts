import { createCanvas, loadImage } from '@napi-rs/canvas'
import type { Archive } from '../../stores/Store'
import { currentRequester, type Requester, runFor } from '../../turns/requesters'
import type { StyleName } from './styles'
import TilePainter from './TilePainter'

/** Changes with the look of the map: tiles drawn before then no longer count. */
const edition = 2
/** New files of one run: the world has more tiles than any disk. */
const mostKept = 50_000

type TilePlace = [style: StyleName, level: number, row: number, column: number]

/** The base map's pictures; what was drawn once is kept as a file. */
export default class Tiles {
  /** What is on its way, and all who wait for it. */
  #drawing = new Map<string, { tile: Promise<Buffer>; requesters: (Requester | undefined)[] }>()
  #kept = 0
  #painter = new TilePainter()

  constructor(private store: Archive) {}

  get(...tile: TilePlace): Promise<Buffer> {
    return this.#find(`${nameOf(tile)}.png`, async () => {
      const [style, level, row, column] = tile
      return Buffer.from(await this.#painter.draw(level, row, column, style))
    })
  }

  /** The same in a quarter of the bytes, for those who read it. */
  getWebP(...tile: TilePlace): Promise<Buffer> {
    return this.#find(`${nameOf(tile)}.webp`, async () => {
      const picture = await loadImage(await this.get(...tile))
      const canvas = createCanvas(picture.width, picture.height)
      canvas.getContext('2d').drawImage(picture, 0, 0)
      return canvas.encode('webp', 90)
    })
  }

  #find(file: string, make: () => Promise<Buffer>): Promise<Buffer> {
    const requester = currentRequester()
    const drawing = this.#drawing.get(file)
    if (drawing) {
      drawing.requesters.push(requester)
      return drawing.tile
    }
    const requesters = [requester]
    const all: Requester = {
      visitor: requester?.visitor,
      get isGone() {
        return requesters.every((each) => each?.isGone)
      },
    }
    const tile = runFor(all, async () => {
      const kept = await this.store.get(file).catch(() => undefined)
      return kept?.data ?? this.#keep(file, await make())
    })
    this.#drawing.set(file, { tile, requesters })
    tile.finally(() => this.#drawing.delete(file)).catch(() => {})
    return tile
  }

  /** Whoever asks for the first tile finds the names of the world read. */
  start() {
    this.#painter.start()
    this.#clear().catch((error) => console.error(`Old tiles can't be cleared away: ${error.message}`))
  }

  close(): Promise<void> {
    return this.#painter.close()
  }

  /** What an older version has drawn, and what is too much after many runs. */
  async #clear() {
    const names = [...(await this.store.list()).keys()]
    const isOld = (name: string) => !name.split('/')[0].endsWith(`-${edition}`)
    const gone = [...names.filter(isOld), ...names.filter((name) => !isOld(name)).slice(mostKept)]
    if (gone.length) await this.store.delete(gone)
  }

  async #keep(file: string, data: Buffer): Promise<Buffer> {
    if (this.#kept++ >= mostKept) return data
    try {
      await this.store.put({ [file]: { data } })
    } catch (error) {
      console.error(`The tile can't be kept: ${(error as Error).message}`)
    }
    return data
  }
}

function nameOf([style, level, row, column]: TilePlace): string {
  return `${style}-${edition}/${level}/${column}/${row}`
}
