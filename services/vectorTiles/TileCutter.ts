import Thread from '../thread/Thread'
import type { Handlers } from './handlers'

/** Cuts tiles in a separate thread, because reading the whole world takes a second or two. */
export default class TileCutter extends Thread {
  constructor() {
    super('vector tiles', new URL('./handlers.ts', import.meta.url))
  }

  async run<Name extends keyof Handlers>(
    name: Name,
    ...parameters: Parameters<Handlers[Name]>
  ): Promise<Buffer> {
    return Buffer.from(await this.call<Uint8Array>([name], parameters))
  }
}
