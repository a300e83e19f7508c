import request, { type CancellablePromise, type RequestOptions } from './request'
import { rememberDescription } from './tasks/ownWords'

/** Requests the description of a service, layer, or portal. */
export default function readDescription<T>(
  url: string,
  options?: Omit<RequestOptions<T>, 'url' | 'content' | 'load'>,
): CancellablePromise<T> {
  const load = (answer: T) => rememberDescription(url, answer as object)
  return request<T>({ url, content: { f: 'json' }, load, ...options })
}
