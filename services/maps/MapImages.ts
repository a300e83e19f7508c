import { availableParallelism } from 'node:os'
import type Database from '../database/Database'
import ResponseCache from '../database/ResponseCache'
import Thread from '../thread/Thread'
import type { Handlers, LegendLayer } from './drawing/handlers'
import type { ImageType } from './encode'
import readLayers, { type ImageRequest } from './readLayers'
import createReader from './readRecords'

/** Creates images of layers. This thread reads the data, and the next free one draws it. */
export default class MapImages extends Thread {
  readonly #readRecords
  readonly #cache: ResponseCache<Buffer>

  constructor(database: Database) {
    // This many threads draw as fast as one database reads. More would only take memory.
    const threads = Math.ceil(availableParallelism() / 3)
    super('map drawing', new URL('./drawing/handlers.ts', import.meta.url), {
      threads,
      maxMemory: 500,
      taskTimeout: 30_000,
    })
    this.#readRecords = createReader(database)
    this.#cache = new ResponseCache(database, 64 * 1024 * 1024)
  }

  /** Draws an image, or returns a cached one if its data hasn't changed. */
  draw(request: ImageRequest, type: ImageType, background?: string): Promise<Buffer> {
    const { view, layers, time, localeOptions } = request
    const sources = layers.map(({ layer: { table, timeInfo }, ...options }) => ({
      ...options,
      table,
      timeInfo,
    }))
    const key = JSON.stringify({ view, sources, time, localeOptions, type, background })
    const tables = layers.map(({ layer }) => layer.table!)
    return this.#cache.get(key, tables, async () => {
      const drawing = { view, layers: await readLayers(request, this.#readRecords), background, type }
      const data = await this.call<Awaited<ReturnType<Handlers['draw']>>>(['draw'], [drawing])
      return Buffer.from(data.buffer, data.byteOffset, data.length)
    })
  }

  /** The JSON text of a legend, with an image of this size for each symbol. */
  legend(layers: LegendLayer[], size: number): Promise<Buffer> {
    const key = JSON.stringify({ legend: layers, size })
    return this.#cache.get(key, [], async () =>
      Buffer.from(await this.call<string>(['legend'], [layers, size])),
    )
  }
}

const instances = new WeakMap<Database, MapImages>()

/** All operations on one database share one instance. */
export function mapImagesOf(database: Database): MapImages {
  const images = instances.get(database) ?? new MapImages(database)
  instances.set(database, images)
  return images
}
