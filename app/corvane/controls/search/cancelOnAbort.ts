import type { CancellablePromise } from '../../request'

export default function cancelOnAbort<T>(
  signal: AbortSignal | undefined,
  request: CancellablePromise<T>,
): Promise<T> {
  const cancel = () => request.cancel(signal!.reason)
  if (signal?.aborted) cancel()
  signal?.addEventListener('abort', cancel, { once: true })
  return request
}
