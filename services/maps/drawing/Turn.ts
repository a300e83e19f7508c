import { setTimeout as wait } from 'node:timers/promises'
import { isMainThread } from 'node:worker_threads'

/** Milliseconds that others wait for a drawing. */
const longest = 50

/** A long drawing on the server's own thread rests now and then: others want an answer, too. */
export default class Turn {
  #began = performance.now()

  get isOver(): boolean {
    return isMainThread && performance.now() - this.#began > longest
  }

  async rest(): Promise<void> {
    await wait((performance.now() - this.#began) / 2)
    this.#began = performance.now()
  }
}
