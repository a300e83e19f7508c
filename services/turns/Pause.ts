import { setImmediate as nextTurn } from 'node:timers/promises'

/** Milliseconds to work without a pause. Nobody notices a delay this short. */
const maxWorkTime = 15

/** Lets other requests run during long work in the main thread: `if (pause.isDue) await pause.take()`. */
export default class Pause {
  #startedAt = performance.now()

  get isDue(): boolean {
    return performance.now() - this.#startedAt > maxWorkTime
  }

  /** Lets everyone else have a turn first. */
  async take() {
    await nextTurn()
    this.#startedAt = performance.now()
  }
}
