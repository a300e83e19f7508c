import { AsyncLocalStorage } from 'node:async_hooks'

const waitTimes = new AsyncLocalStorage<{ time: number }>()

/**
 * How long work takes, in milliseconds. Time spent waiting in a `Queue` doesn't count: it doesn't depend on the work.
 */
export default async function measureTime(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now()
  const waitTime = { time: 0 }
  await waitTimes.run(waitTime, work)
  return performance.now() - startedAt - waitTime.time
}

/** Excludes time spent waiting from the result of the `measureTime` call around this work. */
export function excludeWait(time: number) {
  const waitTime = waitTimes.getStore()
  if (waitTime) waitTime.time += time
}
