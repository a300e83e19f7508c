import { setImmediate as turn } from 'node:timers/promises'

/** Milliseconds to work without a pause. Nobody notices a delay this short. */
const patience = 15

/** Lets other requests run during long work in the main thread: `if (pause.isDue) await pause.take()`. */
export default class Pause {
  #since = performance.now()

  get isDue(): boolean {
    return performance.now() - this.#since > patience
  }

  /** Lets everyone else have a turn first. */
  async take() {
    await turn()
    this.#since = performance.now()
  }
}
