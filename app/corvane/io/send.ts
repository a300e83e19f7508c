import isSameOperation from 'rules/moves/isSameOperation'
import fetchWithPreload from 'toolkit/fetchWithPreload'
import config from '../config'
import type { RequestOptions } from '../request'
import { findProxy, isSameHost, parseUrl } from '../urlUtils'
import { encodeParameters, splitQuery, withParameters } from './parameters'
import { type ResponseFormat, readResponse } from './readResponse'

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
  const timeout = options.timeout || config.defaults.io.timeout
  const controller = new AbortController()
  const abort = () => controller.abort(signal?.reason)
  const timer = setTimeout(() => controller.abort(createTimeoutError(options.url, timeout)), timeout)
  signal?.addEventListener('abort', abort)
  try {
    signal?.throwIfAborted()
    const [url, init] = describeRequest(options)
    const isPosted = init.method === 'POST'
    const response = await fetchWithPreload(isPosted ? applyRedirect(url) : url, {
      ...init,
      signal: controller.signal,
    })
    if (response.redirected && !isPosted) cacheRedirect(url, response.url)
    return (await readResponse(response, (options.handleAs ?? 'json') as ResponseFormat)) as T
  } catch (error) {
    if (controller.signal.aborted) throw controller.signal.reason
    // The browser only reports that the request failed, not why.
    if (error instanceof TypeError) throw new Error(`${hostOf(options.url)} can’t be reached.`)
    throw error
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', abort)
  }
}

/** New URLs of servers that have moved to HTTPS or another folder, because a redirect loses a posted form. */
const redirects = new Map<string, string>()

function cacheRedirect(url: string, newUrl: string): void {
  const [before, after] = [parseUrl(url), parseUrl(newUrl)]
  const isSecure = after?.protocol === 'https:' || before?.protocol === 'http:'
  if (!before || !after || !isSecure || !isSameOperation(before, after)) return
  if (before.pathname !== after.pathname) redirects.set(pathOf(before), pathOf(after))
  else if (before.origin !== after.origin) redirects.set(before.origin, after.origin)
}

function applyRedirect(url: string): string {
  const before = parseUrl(url)
  if (!before) return url
  const fullPath = `${pathOf(before)}/`
  // Everything below a path has moved with it. The longest matching path is the most specific one.
  const matches = [...redirects.keys()].filter((from) => fullPath.startsWith(`${from}/`))
  const from = matches.sort().at(-1)
  return from ? redirects.get(from) + before.href.slice(from.length) : url
}

const pathOf = ({ origin, pathname }: URL) => origin + pathname

/**
 * The URL and `fetch` options of a request. Short parameters are part of the URL. A configured URL can come from anyone
 * and contain anything, so it never causes a POST request, however long it is, and its parameters stay out of the form.
 */
export function describeRequest(options: RequestOptions<never>): [url: string, init: RequestInit] {
  const content = encodeParameters(options.content)
  const fullUrl = withParameters(options.url, content)
  const proxy = options.useProxy === false ? null : findProxy(fullUrl, options.useProxy)
  const viaProxy = (url: string) => (proxy ? `${proxy}?${url}` : url)
  const init: RequestInit = {
    headers: options.headers,
    keepalive: options.keepalive,
    credentials: includesCredentials(options) ? 'include' : 'same-origin',
  }
  const { path, query } = splitQuery(options.url, content)
  const urlParameters = new URLSearchParams()
  for (const [name, value] of Object.entries(options.urlQuery ?? {})) {
    if (content.get(name) !== value) continue
    urlParameters.set(name, value)
    content.delete(name)
  }
  const isPosted =
    options.form || options.method === 'POST' || options.usePost || isLong(options.url, content)
  if (!options.form && (options.method === 'GET' || !isPosted)) return [viaProxy(fullUrl), init]
  const body = options.form ? toFormData(options.form, content) : content
  const postUrl = withParameters(query ? `${path}?${query}` : path, urlParameters)
  return [viaProxy(postUrl), { ...init, method: 'POST', body }]
}

function isLong(url: string, content: URLSearchParams): boolean {
  // If the operation's name was appended after a "?" or "#" in the URL, a POST request would reach another operation.
  if (/[?#].*\/[\w%.-]+$/s.test(url)) return false
  const parameters = new URLSearchParams(content)
  // Some servers issue long tokens.
  parameters.delete('token')
  return parameters.toString().length > config.defaults.io.postLength
}

function toFormData(form: HTMLFormElement | FormData, content: URLSearchParams): FormData {
  const data = new FormData(form instanceof HTMLFormElement ? form : undefined)
  if (form instanceof FormData) for (const [name, value] of form) data.append(name, value)
  for (const [name, value] of content) data.set(name, value)
  return data
}

function includesCredentials({ url, withCredentials }: RequestOptions<never>): boolean {
  if (withCredentials !== undefined) return withCredentials
  return config.defaults.io.corsEnabledServers.some(
    (entry) => typeof entry === 'object' && entry.withCredentials && isSameHost(entry.host, url),
  )
}

function createTimeoutError(url: string, timeout: number): Error {
  const error = new Error(`${hostOf(url)} did not respond within ${Math.round(timeout / 100) / 10} seconds.`)
  error.name = 'TimeoutError'
  return error
}

/** For messages: a URL may contain a token, but its host doesn't. */
function hostOf(url: string): string {
  return parseUrl(url)?.host || 'The server'
}
