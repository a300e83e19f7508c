import request, { type CancellablePromise, type RequestOptions } from './request'
import { rememberDescription } from './tasks/ownWords'

/** What a service, a layer or a portal says of itself. */
export default function readDescription<T>(
  url: string,
  options?: Omit<RequestOptions<T>, 'url' | 'content' | 'load'>,
): CancellablePromise<T> {
  const load = (answer: T) => rememberDescription(url, answer as object)
  return request<T>({ url, content: { f: 'json' }, load, ...options })
}
