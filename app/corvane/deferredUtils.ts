import type { CancellablePromise } from './request'

/** Another result made from the one of a request; cancelling it cancels the request. */
export function derive<T, R>(source: CancellablePromise<T>, result: Promise<R>): CancellablePromise<R> {
  return Object.assign(result, { cancel: (reason?: Error) => source.cancel(reason) })
}

/** The answer to a request that is cancelled when a signal says so. */
export function abortable<T>(request: CancellablePromise<T>, signal?: AbortSignal): Promise<T> {
  const cancel = () => request.cancel(signal!.reason)
  if (signal?.aborted) cancel()
  signal?.addEventListener('abort', cancel)
  return request.finally(() => signal?.removeEventListener('abort', cancel))
}

export default { abortable, derive }
