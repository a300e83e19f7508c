import type Database from '../database/Database'
import ResponseCache from '../database/ResponseCache'
import Thread from '../thread/Thread'
import type { Handlers } from './handlers'

/** Runs the rasters in separate threads, because drawing an image for a whole screen takes a moment. */
export default class Imagery extends Thread {
  readonly #cache: ResponseCache<Buffer>

  constructor(database: Database) {
    super('image services', new URL('./handlers.ts', import.meta.url), { threads: 2, taskTimeout: 30_000 })
    this.#cache = new ResponseCache(database, 32 * 1024 * 1024)
  }

  run<Name extends keyof Handlers>(
    name: Name,
    ...parameters: Parameters<Handlers[Name]>
  ): Promise<ReturnType<Handlers[Name]>> {
    return this.call([name], parameters)
  }

  /** Cached images never become outdated, because they depend on no table. */
  renderImage(...parameters: Parameters<Handlers['renderImage']>): Promise<Buffer> {
    return this.#cache.get(JSON.stringify(parameters), [], async () => {
      const data = await this.run('renderImage', ...parameters)
      return Buffer.from(data.buffer, data.byteOffset, data.length)
    })
  }
}
