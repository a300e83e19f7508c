import { createCanvas, loadImage } from '@napi-rs/canvas'
import type { Archive } from '../../stores/Store'
import { currentRequester, type Requester, runFor } from '../../turns/requesters'
import type { StyleName } from './styles'
import TilePainter from './TilePainter'

/** Increase this when the look of the map changes, so that tiles drawn before are no longer used. */
const edition = 2
/** How many new files are stored while the server runs. The world has more tiles than fit on any disk. */
const maxStored = 50_000

type TileKey = [style: StyleName, level: number, row: number, column: number]

/** The tiles of basemaps. Each is stored as a file once it has been drawn. */
export default class Tiles {
  /** Tiles that are being drawn, and the requests that wait for them. */
  #pending = new Map<string, { tile: Promise<Buffer>; requesters: (Requester | undefined)[] }>()
  #storedCount = 0
  #painter = new TilePainter()

  constructor(private store: Archive) {}

  get(...tile: TileKey): Promise<Buffer> {
    return this.#getOrDraw(`${nameOf(tile)}.png`, async () => {
      const [style, level, row, column] = tile
      return Buffer.from(await this.#painter.draw(level, row, column, style))
    })
  }

  /** Like `get`, but a quarter of the size, for clients that support WebP. */
  getWebP(...tile: TileKey): Promise<Buffer> {
    return this.#getOrDraw(`${nameOf(tile)}.webp`, async () => {
      const image = await loadImage(await this.get(...tile))
      const canvas = createCanvas(image.width, image.height)
      canvas.getContext('2d').drawImage(image, 0, 0)
      return canvas.encode('webp', 90)
    })
  }

  #getOrDraw(file: string, draw: () => Promise<Buffer>): Promise<Buffer> {
    const requester = currentRequester()
    const pending = this.#pending.get(file)
    if (pending) {
      pending.requesters.push(requester)
      return pending.tile
    }
    const requesters = [requester]
    const combined: Requester = {
      visitor: requester?.visitor,
      get isGone() {
        return requesters.every((each) => each?.isGone)
      },
    }
    const tile = runFor(combined, async () => {
      const stored = await this.store.get(file).catch(() => undefined)
      return stored?.data ?? this.#save(file, await draw())
    })
    this.#pending.set(file, { tile, requesters })
    tile.finally(() => this.#pending.delete(file)).catch(() => {})
    return tile
  }

  /** Loads the names of the world before the first tile is requested. */
  start() {
    this.#painter.start()
    this.#deleteOld().catch((error) => console.error(`Old tiles can't be deleted: ${error.message}`))
  }

  close(): Promise<void> {
    return this.#painter.close()
  }

  /** Deletes tiles from older versions, and those that are too many after several runs. */
  async #deleteOld() {
    const names = [...(await this.store.list()).keys()]
    const isOld = (name: string) => !name.split('/')[0].endsWith(`-${edition}`)
    const outdated = [...names.filter(isOld), ...names.filter((name) => !isOld(name)).slice(maxStored)]
    if (outdated.length) await this.store.delete(outdated)
  }

  async #save(file: string, data: Buffer): Promise<Buffer> {
    if (this.#storedCount++ >= maxStored) return data
    try {
      await this.store.put({ [file]: { data } })
    } catch (error) {
      console.error(`The tile can't be stored: ${(error as Error).message}`)
    }
    return data
  }
}

function nameOf([style, level, row, column]: TileKey): string {
  return `${style}-${edition}/${level}/${column}/${row}`
}
