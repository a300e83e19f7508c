import { setImmediate as breathe } from 'node:timers/promises'

/** Does something many times; others get their answers in between, and a cancelled run stops. */
export default async function inTurns(signal: AbortSignal, count: number, work: (index: number) => void) {
  let rested = performance.now()
  for (let index = 0; index < count; index++) {
    work(index)
    if (performance.now() - rested < 30) continue
    await breathe()
    signal.throwIfAborted()
    rested = performance.now()
  }
}
