import { Worker } from 'node:worker_threads'
import ServiceFault from '../ServiceFault'

interface Waiting {
  resolve(result: never): void
  reject(error: Error): void
}

const closed = new ServiceFault(503, 'The services are being closed.')

/**
 * What takes long to work out, in a thread of its own: it neither holds up the server, nor does it wait for the
 * database, whose one connection may be busy with a map.
 */
export default class Thread {
  #worker: Worker | undefined
  #waiting = new Map<number, Waiting>()
  #last = 0
  #isClosed = false

  /** The default export of the module answers; `what` names the thread to those who read the log. */
  constructor(
    private what: string,
    private module: URL,
  ) {}

  /** Whoever asks before the module is loaded waits for it. */
  start(): Worker {
    if (this.#worker) return this.#worker
    const worker = new Worker(new URL('./worker.mjs', import.meta.url), { workerData: this.module.href })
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
      console.error(`The ${this.what} failed:`, error)
      end(error as Error)
    })
    worker.on('exit', () => end(this.#isClosed ? closed : new Error(`The ${this.what} has ended.`)))
    return worker
  }

  /** Calls the function of that path within the module's default export. */
  protected call<Result>(path: string[], parameters: unknown[]): Promise<Result> {
    if (this.#isClosed) return Promise.reject(closed)
    const id = ++this.#last
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject })
      this.start().postMessage({ id, path, parameters })
    })
  }

  async close(): Promise<void> {
    this.#isClosed = true
    await this.#worker?.terminate()
  }
}
