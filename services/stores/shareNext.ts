import { runFor } from '../turns/requesters'

/** Calls that come while one is under way share the next, which begins after all of them. */
export default function shareNext(work: () => Promise<void>): () => Promise<void> {
  let running = Promise.resolve()
  let next: Promise<void> | undefined
  return () =>
    (next ??= running
      .catch(() => {})
      .then(() => {
        next = undefined
        // Whoever called first may be gone before the others have their answer.
        running = runFor(undefined, work)
        return running
      }))
}
