import { Worker } from 'node:worker_threads'
import ServiceFault from '../ServiceFault'
import type Gazetteer from './Gazetteer'
import type { LocatorName } from './locators'

type Operation = 'search' | 'around' | 'placeOf'

interface Waiting {
  resolve(result: never): void
  reject(error: Error): void
}

const closed = new ServiceFault(503, 'The services are being closed.')

/**
 * The gazetteers in a thread of their own: neither does a search hold up the server, nor does it wait for the
 * database, whose one connection may be busy with a map.
 */
export default class Geocoder {
  #worker: Worker | undefined
  #waiting = new Map<number, Waiting>()
  #last = 0
  #isClosed = false

  /** Reading all names takes a few seconds; whoever asks before waits for it. */
  start(): Worker {
    if (this.#worker) return this.#worker
    const worker = new Worker(new URL('./worker.mjs', import.meta.url))
    this.#worker = worker
    worker.on('message', ({ id, result, error }) => {
      const waiting = this.#waiting.get(id)
      this.#waiting.delete(id)
      if (error) waiting?.reject(new Error(error))
      else waiting?.resolve(result as never)
    })
    // The next question starts another one.
    const end = (error: Error) => {
      if (this.#worker !== worker) return
      this.#worker = undefined
      for (const { reject } of this.#waiting.values()) reject(error)
      this.#waiting.clear()
    }
    worker.on('error', (error) => {
      console.error('The geocoder failed:', error)
      end(error as Error)
    })
    worker.on('exit', () => end(this.#isClosed ? closed : new Error('The geocoder has ended.')))
    return worker
  }

  ask<Name extends Operation>(
    locator: LocatorName,
    operation: Name,
    ...parameters: Parameters<Gazetteer[Name]>
  ): Promise<ReturnType<Gazetteer[Name]>> {
    if (this.#isClosed) return Promise.reject(closed)
    const id = ++this.#last
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject })
      this.start().postMessage({ id, locator, operation, parameters })
    })
  }

  async close(): Promise<void> {
    this.#isClosed = true
    await this.#worker?.terminate()
  }
}
