import ServiceFault from '../ServiceFault'

interface Waiting {
  visitor?: string
  begin(): void
  refuse(reason: unknown): void
}

/** Lets few tasks run at once, and not many wait; no visitor's many keep another one's few from their turn. */
export default class Queue {
  #running: (string | undefined)[] = []
  #waiting: Waiting[] = []

  constructor(
    private mostRunning: number,
    private mostWaiting: number,
  ) {}

  /** Fails at once where too many wait already. */
  async run<T>(signal: AbortSignal, work: () => Promise<T>, visitor?: string): Promise<T> {
    if (this.#running.length < this.mostRunning) this.#running.push(visitor)
    else await this.#wait(signal, visitor)
    try {
      signal.throwIfAborted()
      return await work()
    } finally {
      this.#running.splice(this.#running.indexOf(visitor), 1)
      this.#beginNext()
    }
  }

  async #wait(signal: AbortSignal, visitor: string | undefined) {
    if (this.#waiting.length >= this.mostWaiting) this.#makeRoom(visitor)
    let leave = () => {}
    try {
      await new Promise<void>((resolve, reject) => {
        const own: Waiting = { visitor, begin: resolve, refuse: reject }
        leave = () => {
          this.#waiting = this.#waiting.filter((other) => other !== own)
          reject(signal.reason)
        }
        signal.addEventListener('abort', leave, { once: true })
        this.#waiting.push(own)
      })
    } finally {
      signal.removeEventListener('abort', leave)
    }
  }

  /** Whoever waits longest takes the place, if nothing of his runs already. */
  #beginNext() {
    const index = this.#waiting.findIndex(({ visitor }) => !this.#running.includes(visitor))
    const [next] = this.#waiting.splice(Math.max(0, index), 1)
    if (!next) return
    this.#running.push(next.visitor)
    next.begin()
  }

  /** Whoever has the most in the queue gives way to somebody with less. */
  #makeRoom(visitor: string | undefined) {
    const full = new ServiceFault(503, 'Too many tasks wait already. Try again in a while.')
    const count = (of: string | undefined) => this.#waiting.filter((other) => other.visitor === of).length
    const last = this.#waiting.reduce((a, b) => (count(b.visitor) >= count(a.visitor) ? b : a))
    if (count(last.visitor) <= count(visitor) + 1) throw full
    this.#waiting.splice(this.#waiting.indexOf(last), 1)
    last.refuse(full)
  }
}
