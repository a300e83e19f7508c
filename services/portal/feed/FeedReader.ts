import Thread from '../../thread/Thread'

/** Feeds are small, but some are made to be read forever. */
export default class FeedReader extends Thread {
  constructor() {
    super('feed reader', new URL('./answers.ts', import.meta.url), {
      memory: 300,
      limit: 30_000,
      patience: 60_000,
    })
  }

  /** The text of a feature collection, in web Mercator or in degrees. */
  read(data: Uint8Array, contentType: string, isMercator: boolean): Promise<string> {
    return this.call(['read'], [data, contentType, isMercator])
  }
}
