import { runFor } from '../turns/requesters'

/** Calls during a run share the next one, which starts after all of them. */
export default function coalesceRuns(run: () => Promise<void>): () => Promise<void> {
  let running = Promise.resolve()
  let next: Promise<void> | undefined
  return () =>
    (next ??= running
      .catch(() => {})
      .then(() => {
        next = undefined
        // The first caller may disconnect before the others have their result.
        running = runFor(undefined, run)
        return running
      }))
}
