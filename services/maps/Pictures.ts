import { availableParallelism } from 'node:os'
import AnswerCache from '../database/AnswerCache'
import type Database from '../database/Database'
import Thread from '../thread/Thread'
import type { Answers, LegendLayer } from './drawing/answers'
import type { PictureType } from './encode'
import readLayers, { type Picture } from './readLayers'
import createReader from './readRecords'

/** Creates images of layers. This thread reads the data, and the next free one draws it. */
export default class Pictures extends Thread {
  readonly #read
  readonly #kept: AnswerCache<Buffer>

  constructor(database: Database) {
    // This many threads draw as fast as one database reads. More would only take memory.
    const threads = Math.ceil(availableParallelism() / 3)
    super('map drawing', new URL('./drawing/answers.ts', import.meta.url), {
      threads,
      memory: 500,
      limit: 30_000,
    })
    this.#read = createReader(database)
    this.#kept = new AnswerCache(database, 64 * 1024 * 1024)
  }

  /** Draws an image, or returns a cached one if its data hasn't changed. */
  draw(picture: Picture, type: PictureType, background?: string): Promise<Buffer> {
    const { view, layers, time, localeOptions } = picture
    const sources = layers.map(({ layer: { table, timeInfo }, ...asked }) => ({ ...asked, table, timeInfo }))
    const question = JSON.stringify({ view, sources, time, localeOptions, type, background })
    const tables = layers.map(({ layer }) => layer.table!)
    return this.#kept.get(question, tables, async () => {
      const drawing = { view, layers: await readLayers(picture, this.#read), background, type }
      const data = await this.call<Awaited<ReturnType<Answers['draw']>>>(['draw'], [drawing])
      return Buffer.from(data.buffer, data.byteOffset, data.length)
    })
  }

  /** The JSON text of a legend, with an image of this size for each symbol. */
  legend(layers: LegendLayer[], size: number): Promise<Buffer> {
    const question = JSON.stringify({ legend: layers, size })
    return this.#kept.get(question, [], async () =>
      Buffer.from(await this.call<string>(['legend'], [layers, size])),
    )
  }
}

const known = new WeakMap<Database, Pictures>()

/** All operations on one database share one instance. */
export function picturesOf(database: Database): Pictures {
  const pictures = known.get(database) ?? new Pictures(database)
  known.set(database, pictures)
  return pictures
}
