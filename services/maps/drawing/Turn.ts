import { setTimeout as wait } from 'node:timers/promises'
import { isMainThread } from 'node:worker_threads'

/** How many milliseconds a drawing can make others wait. */
const longest = 50

/** Pauses long drawings in the server's main thread now and then, so that it can respond to other requests. */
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
