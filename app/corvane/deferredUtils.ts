import type { CancellablePromise } from './request'

/** A promise that somebody else settles, and that takes the request behind it along when it is cancelled. */
export class Deferred<T = unknown> {
  readonly promise: CancellablePromise<T>
  /** The request that the result waits for. */
  _pendingDfd?: { cancel?(reason?: Error): void } | null
  resolve!: (value: T | PromiseLike<T>) => void
  reject!: (error: unknown) => void

  constructor(canceller: (deferred: Deferred<T>, reason?: Error) => void = _dfdCanceller) {
    const promise = new Promise<T>((resolve, reject) => {
      this.resolve = resolve
      this.reject = reject
    })
    this.promise = Object.assign(promise, {
      cancel: (reason: Error = new DOMException('The request was cancelled.', 'AbortError')) => {
        canceller(this, reason)
        this.reject(reason)
      },
    })
  }
}

/** Cancels the request that a deferred result waits for. */
export function _dfdCanceller(deferred: Pick<Deferred, '_pendingDfd'>, reason?: Error): void {
  deferred._pendingDfd?.cancel?.(reason)
  deferred._pendingDfd = null
}

/** Another result made from the one of a request; cancelling it cancels the request. */
export function derive<T, R>(source: CancellablePromise<T>, result: Promise<R>): CancellablePromise<R> {
  return Object.assign(result, { cancel: (reason?: Error) => source.cancel(reason) })
}

/** The answer to a request that is cancelled when a signal says so. */
export function heed<T>(request: CancellablePromise<T>, signal?: AbortSignal): Promise<T> {
  const cancel = () => request.cancel(signal!.reason)
  if (signal?.aborted) cancel()
  signal?.addEventListener('abort', cancel)
  return request.finally(() => signal?.removeEventListener('abort', cancel))
}

const deferredUtils = { _dfdCanceller, Deferred }

export default deferredUtils
