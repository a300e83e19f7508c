import { AsyncLocalStorage } from 'node:async_hooks'

const waits = new AsyncLocalStorage<{ time: number }>()

/**
 * How long work takes, in milliseconds. Time spent waiting in a `Queue` doesn't count: it doesn't depend on the work.
 */
export default async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const began = performance.now()
  const waited = { time: 0 }
  await waits.run(waited, work)
  return performance.now() - began - waited.time
}

/** Excludes time spent waiting from the result of the `timeOf` call around this work. */
export function noteWait(time: number) {
  const waited = waits.getStore()
  if (waited) waited.time += time
}
