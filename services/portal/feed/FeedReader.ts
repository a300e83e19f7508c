import Thread from '../../thread/Thread'

/** Parses feeds in a separate thread, because some are designed to keep a parser busy forever. */
export default class FeedReader extends Thread {
  constructor() {
    super('feed reader', new URL('./handlers.ts', import.meta.url), {
      maxMemory: 300,
      taskTimeout: 30_000,
      idleTimeout: 60_000,
    })
  }

  /** Returns a feature collection as JSON text, in web Mercator or in degrees. */
  read(data: Uint8Array, contentType: string, isMercator: boolean): Promise<string> {
    return this.call(['read'], [data, contentType, isMercator])
  }
}
