import type { CancellablePromise } from '../../request'

/** A request that ends with whoever waits for it. */
export default function stoppedBy<T>(
  signal: AbortSignal | undefined,
  asked: CancellablePromise<T>,
): Promise<T> {
  const stop = () => asked.cancel(signal!.reason)
  if (signal?.aborted) stop()
  signal?.addEventListener('abort', stop, { once: true })
  return asked
}
