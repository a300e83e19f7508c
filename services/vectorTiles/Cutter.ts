import Thread from '../thread/Thread'
import type { Answers } from './answers'

/** Cuts tiles in a separate thread, because reading the whole world takes a second or two. */
export default class Cutter extends Thread {
  constructor() {
    super('vector tiles', new URL('./answers.ts', import.meta.url))
  }

  async ask<Name extends keyof Answers>(
    name: Name,
    ...parameters: Parameters<Answers[Name]>
  ): Promise<Buffer> {
    return Buffer.from(await this.call<Uint8Array>([name], parameters))
  }
}
