import type { CancellablePromise } from '../../request'

/** Cancels a request when the signal is aborted. */
export default function stoppedBy<T>(
  signal: AbortSignal | undefined,
  asked: CancellablePromise<T>,
): Promise<T> {
  const stop = () => asked.cancel(signal!.reason)
  if (signal?.aborted) stop()
  signal?.addEventListener('abort', stop, { once: true })
  return asked
}
