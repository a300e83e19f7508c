import request, { type CancellablePromise, type RequestOptions } from './request'

/** What a service, a layer or a portal says of itself. */
export default function readDescription<T>(
  url: string,
  options?: Omit<RequestOptions<T>, 'url' | 'content'>,
): CancellablePromise<T> {
  return request<T>({ url, content: { f: 'json' }, ...options })
}
