import fetchOnce from 'toolkit/fetchOnce'
import config from '../config'
import type { RequestOptions } from '../request'
import { absolute, findProxy, isSameHost } from '../urlUtils'
import { type AnswerKind, readAnswer } from './answer'
import { encodeParameters, ownQuery, withParameters } from './parameters'

export type RequestPreCallback = (options: RequestOptions) => RequestOptions

let preCallback: RequestPreCallback | null = null

/** `callback` may change the options of every request before it leaves. */
export function setRequestPreCallback(callback: RequestPreCallback | null): void {
  preCallback = callback
}

/** A copy of the options as the page's rule leaves them. */
export function prepare<T>(options: RequestOptions<T>): RequestOptions<T> {
  const copy = { ...options, content: options.content && { ...options.content } }
  return preCallback ? (preCallback(copy as RequestOptions) as RequestOptions<T>) : copy
}

/** Sends one prepared request and reads its answer; ends with an error at the time-out or when `signal` says so. */
export async function send<T>(options: RequestOptions<T>, signal?: AbortSignal): Promise<T> {
  const limit = options.timeout || config.defaults.io.timeout
  const stop = new AbortController()
  const follow = () => stop.abort(signal?.reason)
  const timer = setTimeout(() => stop.abort(timeoutError(options.url, limit)), limit)
  signal?.addEventListener('abort', follow)
  try {
    signal?.throwIfAborted()
    const [url, init] = describe(options)
    const response = await fetchOnce(url, { ...init, signal: stop.signal })
    return (await readAnswer(response, (options.handleAs ?? 'json') as AnswerKind)) as T
  } catch (error) {
    if (stop.signal.aborted) throw stop.signal.reason
    // The browser only says that it failed, never why.
    if (error instanceof TypeError) throw new Error(`${hostOf(options.url)} can’t be reached.`)
    throw error
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', follow)
  }
}

/** Address and form of a request: parameters travel in the address as long as it stays short. */
export function describe(options: RequestOptions<never>): [url: string, init: RequestInit] {
  const content = encodeParameters(options.content)
  const { path, query } = ownQuery(options.url, content)
  const full = withParameters(options.url, content)
  const proxy = options.useProxy === false ? null : findProxy(full, options.useProxy)
  const through = (url: string) => (proxy ? `${proxy}?${url}` : url)
  const init: RequestInit = {
    headers: options.headers,
    credentials: sendsCredentials(options) ? 'include' : 'same-origin',
  }
  const own = query ? `${path}?${query}` : path
  if (options.form) {
    return [through(own), { ...init, method: 'POST', body: formOf(options.form, content) }]
  }
  const isLong = full.length > config.defaults.io.postLength
  if (options.method === 'GET' || !(options.method === 'POST' || options.usePost || isLong))
    return [through(full), init]
  // An address that is too long by itself hands all it has to the form.
  if (own.length > config.defaults.io.postLength)
    return [through(path), { ...init, method: 'POST', body: new URLSearchParams(full.slice(path.length)) }]
  return [through(own), { ...init, method: 'POST', body: content }]
}

function formOf(form: HTMLFormElement | FormData, content: URLSearchParams): FormData {
  const data = new FormData(form instanceof HTMLFormElement ? form : undefined)
  if (form instanceof FormData) for (const [name, value] of form) data.append(name, value)
  for (const [name, value] of content) data.set(name, value)
  return data
}

function sendsCredentials({ url, withCredentials }: RequestOptions<never>): boolean {
  if (withCredentials !== undefined) return withCredentials
  return config.defaults.io.corsEnabledServers.some(
    (entry) => typeof entry === 'object' && entry.withCredentials && isSameHost(entry.host, url),
  )
}

function timeoutError(url: string, limit: number): Error {
  const error = new Error(`${hostOf(url)} did not answer within ${Math.round(limit / 100) / 10} seconds.`)
  error.name = 'TimeoutError'
  return error
}

/** For messages: an address may hold a token, its host doesn't. */
function hostOf(url: string): string {
  return absolute(url)?.host || 'The server'
}
