import AnswerCache from '../database/AnswerCache'
import type Database from '../database/Database'
import Thread from '../thread/Thread'
import type { Answers } from './answers'

/** Runs the rasters in separate threads, because drawing an image for a whole screen takes a moment. */
export default class Imagery extends Thread {
  readonly #kept: AnswerCache<Buffer>

  constructor(database: Database) {
    super('image services', new URL('./answers.ts', import.meta.url), { threads: 2, limit: 30_000 })
    this.#kept = new AnswerCache(database, 32 * 1024 * 1024)
  }

  ask<Name extends keyof Answers>(
    name: Name,
    ...parameters: Parameters<Answers[Name]>
  ): Promise<ReturnType<Answers[Name]>> {
    return this.call([name], parameters)
  }

  /** Cached images never become outdated, because they depend on no table. */
  picture(...parameters: Parameters<Answers['picture']>): Promise<Buffer> {
    return this.#kept.get(JSON.stringify(parameters), [], async () => {
      const data = await this.ask('picture', ...parameters)
      return Buffer.from(data.buffer, data.byteOffset, data.length)
    })
  }
}
