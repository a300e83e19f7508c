import ServiceFault from '../ServiceFault'

/** Lets few tasks run at once, and not many wait. */
export default class Queue {
  #running = 0
  #waiting: (() => void)[] = []

  constructor(
    private mostRunning: number,
    private mostWaiting: number,
  ) {}

  /** Fails at once where too many wait already. */
  async run<T>(signal: AbortSignal, work: () => Promise<T>): Promise<T> {
    if (this.#running >= this.mostRunning) {
      if (this.#waiting.length >= this.mostWaiting)
        throw new ServiceFault(503, 'Too many tasks wait already. Try again in a while.')
      await new Promise<void>((resolve, reject) => {
        const begin = () => {
          signal.removeEventListener('abort', leave)
          resolve()
        }
        const leave = () => {
          this.#waiting.splice(this.#waiting.indexOf(begin), 1)
          reject(signal.reason)
        }
        signal.addEventListener('abort', leave, { once: true })
        this.#waiting.push(begin)
      })
    } else this.#running++
    try {
      signal.throwIfAborted()
      return await work()
    } finally {
      // Whoever waits longest takes the place.
      const next = this.#waiting.shift()
      if (next) next()
      else this.#running--
    }
  }
}
