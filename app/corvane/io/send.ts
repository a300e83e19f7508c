import isSameOperation from 'rules/moves/isSameOperation'
import fetchOnce from 'toolkit/fetchOnce'
import config from '../config'
import type { RequestOptions } from '../request'
import { absolute, findProxy, isSameHost } from '../urlUtils'
import { type AnswerKind, readAnswer } from './answer'
import { encodeParameters, ownQuery, withParameters } from './parameters'

export type RequestPreCallback = (options: RequestOptions) => RequestOptions

let preCallback: RequestPreCallback | null = null

/** `callback` can change the options of every request before it is sent. */
export function setRequestPreCallback(callback: RequestPreCallback | null): void {
  preCallback = callback
}

/** Copies the options, and lets the page's callback change them. */
export function prepare<T>(options: RequestOptions<T>): RequestOptions<T> {
  const copy = { ...options, content: options.content && { ...options.content } }
  return preCallback ? (preCallback(copy as RequestOptions) as RequestOptions<T>) : copy
}

/** Sends a prepared request and reads the response. Rejects when it times out, or when `signal` is aborted. */
export async function send<T>(options: RequestOptions<T>, signal?: AbortSignal): Promise<T> {
  const limit = options.timeout || config.defaults.io.timeout
  const stop = new AbortController()
  const follow = () => stop.abort(signal?.reason)
  const timer = setTimeout(() => stop.abort(timeoutError(options.url, limit)), limit)
  signal?.addEventListener('abort', follow)
  try {
    signal?.throwIfAborted()
    const [url, init] = describe(options)
    const isPosted = init.method === 'POST'
    const response = await fetchOnce(isPosted ? movedAddress(url) : url, { ...init, signal: stop.signal })
    if (response.redirected && !isPosted) noteMove(url, response.url)
    return (await readAnswer(response, (options.handleAs ?? 'json') as AnswerKind)) as T
  } catch (error) {
    if (stop.signal.aborted) throw stop.signal.reason
    // The browser only reports that the request failed, not why.
    if (error instanceof TypeError) throw new Error(`${hostOf(options.url)} can’t be reached.`)
    throw error
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', follow)
  }
}

/** New URLs of servers that have moved to HTTPS or another folder, because a redirect loses a posted form. */
const moves = new Map<string, string>()

function noteMove(url: string, to: string): void {
  const [before, after] = [absolute(url), absolute(to)]
  const isSecure = after?.protocol === 'https:' || before?.protocol === 'http:'
  if (!before || !after || !isSecure || !isSameOperation(before, after)) return
  if (before.pathname !== after.pathname) moves.set(placeOf(before), placeOf(after))
  else if (before.origin !== after.origin) moves.set(before.origin, after.origin)
}

function movedAddress(url: string): string {
  const before = absolute(url)
  if (!before) return url
  const place = `${placeOf(before)}/`
  // Everything below a path has moved with it. The longest matching path is the most specific one.
  const known = [...moves.keys()].filter((from) => place.startsWith(`${from}/`))
  const from = known.sort().at(-1)
  return from ? moves.get(from) + before.href.slice(from.length) : url
}

const placeOf = ({ origin, pathname }: URL) => origin + pathname

/**
 * The URL and `fetch` options of a request. Short parameters are part of the URL. A configured URL can come from anyone
 * and contain anything, so it never causes a POST request, however long it is, and its parameters stay out of the form.
 */
export function describe(options: RequestOptions<never>): [url: string, init: RequestInit] {
  const content = encodeParameters(options.content)
  const full = withParameters(options.url, content)
  const proxy = options.useProxy === false ? null : findProxy(full, options.useProxy)
  const through = (url: string) => (proxy ? `${proxy}?${url}` : url)
  const init: RequestInit = {
    headers: options.headers,
    keepalive: options.keepalive,
    credentials: sendsCredentials(options) ? 'include' : 'same-origin',
  }
  const { path, query } = ownQuery(options.url, content)
  const brought = new URLSearchParams()
  for (const [name, value] of Object.entries(options.addressQuery ?? {})) {
    if (content.get(name) !== value) continue
    brought.set(name, value)
    content.delete(name)
  }
  const isPosted =
    options.form || options.method === 'POST' || options.usePost || isLong(options.url, content)
  if (!options.form && (options.method === 'GET' || !isPosted)) return [through(full), init]
  const body = options.form ? formOf(options.form, content) : content
  const own = withParameters(query ? `${path}?${query}` : path, brought)
  return [through(own), { ...init, method: 'POST', body }]
}

function isLong(url: string, content: URLSearchParams): boolean {
  // If the operation's name was appended after a "?" or "#" in the URL, a POST request would reach another operation.
  if (/[?#].*\/[\w%.-]+$/s.test(url)) return false
  const asked = new URLSearchParams(content)
  // Some servers issue long tokens.
  asked.delete('token')
  return asked.toString().length > config.defaults.io.postLength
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
  const error = new Error(`${hostOf(url)} did not respond within ${Math.round(limit / 100) / 10} seconds.`)
  error.name = 'TimeoutError'
  return error
}

/** For messages: a URL may contain a token, but its host doesn't. */
function hostOf(url: string): string {
  return absolute(url)?.host || 'The server'
}
