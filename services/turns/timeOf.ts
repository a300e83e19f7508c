import { AsyncLocalStorage } from 'node:async_hooks'

const waits = new AsyncLocalStorage<{ time: number }>()

/** Milliseconds for which something is worked at: how long it waits for its turns says nothing of how much it is. */
export default async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const began = performance.now()
  const waited = { time: 0 }
  await waits.run(waited, work)
  return performance.now() - began - waited.time
}

/** Tells whoever measures what goes on here that so many milliseconds were none of its work. */
export function noteWait(time: number) {
  const waited = waits.getStore()
  if (waited) waited.time += time
}
