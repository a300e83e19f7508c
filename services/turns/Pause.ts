import { setImmediate as turn } from 'node:timers/promises'

/** Milliseconds that nobody notices. */
const patience = 15

/** For what takes long in the main thread, though each step is short: `if (pause.isDue) await pause.take()`. */
export default class Pause {
  #since = performance.now()

  get isDue(): boolean {
    return performance.now() - this.#since > patience
  }

  /** Everybody else has a turn. */
  async take() {
    await turn()
    this.#since = performance.now()
  }
}
