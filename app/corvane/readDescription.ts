/*
 * Fetches a resource's JSON description and hands the response to `cacheDescription` along with
 * its URL.
 */
import request, { type CancellablePromise, type RequestOptions } from './request'
import { cacheDescription } from './tasks/normalizeRecords'

/** Requests the description of a service, layer, or portal. */
export default function readDescription<T>(
  url: string,
  options?: Omit<RequestOptions<T>, 'url' | 'content' | 'load'>,
): CancellablePromise<T> {
  const load = (response: T) => cacheDescription(url, response as object)
  // `options` is spread last, but its type leaves out `url`, `content` and `load`, so typed
  // callers can't replace them.
  return request<T>({ url, content: { f: 'json' }, load, ...options })
}
