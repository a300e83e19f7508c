import type { CancellablePromise } from './request'

/** A result that is derived from that of a request. Canceling it cancels the request. */
export function forwardCancel<T, R>(
  source: CancellablePromise<T>,
  result: Promise<R>,
): CancellablePromise<R> {
  return Object.assign(result, { cancel: (reason?: Error) => source.cancel(reason) })
}

/** The response to a request, which is canceled when the signal is aborted. */
export function abortable<T>(request: CancellablePromise<T>, signal?: AbortSignal): Promise<T> {
  const cancel = () => request.cancel(signal!.reason)
  if (signal?.aborted) cancel()
  signal?.addEventListener('abort', cancel)
  return request.finally(() => signal?.removeEventListener('abort', cancel))
}

export default { abortable, forwardCancel }
