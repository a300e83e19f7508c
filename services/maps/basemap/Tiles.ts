import { createCanvas, loadImage } from '@napi-rs/canvas'
import type { Archive } from '../../stores/Store'
import { currentRequester, type Requester, runFor } from '../../turns/requesters'
import type { StyleName } from './styles'
import TilePainter from './TilePainter'

/** Increase this when the look of the map changes, so that tiles drawn before are no longer used. */
const edition = 2
/** How many new files are stored while the server runs. The world has more tiles than fit on any disk. */
const mostKept = 50_000

type TilePlace = [style: StyleName, level: number, row: number, column: number]

/** The tiles of basemaps. Each is stored as a file once it has been drawn. */
export default class Tiles {
  /** Tiles that are being drawn, and the requests that wait for them. */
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

  /** Like `get`, but a quarter of the size, for clients that support WebP. */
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

  /** Loads the names of the world before the first tile is requested. */
  start() {
    this.#painter.start()
    this.#clear().catch((error) => console.error(`Old tiles can't be deleted: ${error.message}`))
  }

  close(): Promise<void> {
    return this.#painter.close()
  }

  /** Deletes tiles from older versions, and those that are too many after several runs. */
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
      console.error(`The tile can't be stored: ${(error as Error).message}`)
    }
    return data
  }
}

function nameOf([style, level, row, column]: TilePlace): string {
  return `${style}-${edition}/${level}/${column}/${row}`
}
