import { setTimeout as wait } from 'node:timers/promises'
import { isMainThread } from 'node:worker_threads'

/** How many milliseconds a drawing can make others wait. */
const maxDuration = 50

/** Pauses long drawings in the server's main thread now and then, so that it can respond to other requests. */
export default class TimeSlice {
  #startedAt = performance.now()

  get isOver(): boolean {
    return isMainThread && performance.now() - this.#startedAt > maxDuration
  }

  async pause(): Promise<void> {
    await wait((performance.now() - this.#startedAt) / 2)
    this.#startedAt = performance.now()
  }
}
