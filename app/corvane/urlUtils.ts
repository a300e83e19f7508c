import { isSameOrigin } from 'toolkit/appUrl'
import parseUrl from 'toolkit/parseUrl'
import config, { type ProxyRule } from './config'

export { parseUrl }

export interface UrlParts {
  /** The URL without its query. */
  path: string
  /** The query's parameters, decoded. Null if there are none. */
  query: Record<string, string> | null
}

export function urlToObject(source: string): UrlParts {
  const url = withoutHash(source)
  const queryStart = url.indexOf('?')
  if (queryStart < 0) return { path: url, query: null }
  const query = Object.fromEntries(new URLSearchParams(url.slice(queryStart + 1)))
  return { path: url.slice(0, queryStart), query: Object.keys(query).length ? query : null }
}

/** For messages, which users copy and logs store: the query may contain a token. */
export function withoutQuery(url: string | null): string {
  return url?.replace(/\?.*$/s, '') ?? ''
}

/** Anything appended after the hash would never reach the server. */
function withoutHash(url: string): string {
  return url.replace(/#.*$/s, '')
}

/** Appends a part to the path of a service's URL, and keeps the URL's parameters. */
export function appendPath(url: string, part: string | number): string {
  const { path, query } = /^(?<path>.*?)\/*(?<query>\?.*)?$/s.exec(withoutHash(url))!.groups!
  return `${path}/${part}${query ?? ''}`
}

/**
 * Adds a rule, and returns its index. If there is a rule for the same prefix, returns the index of that one instead.
 */
export function addProxyRule(rule: ProxyRule): number {
  const { proxyRules } = config.defaults.io
  const prefix = normalizeUrl(rule.urlPrefix)
  const existingIndex = proxyRules.findIndex((entry) => normalizeUrl(entry.urlPrefix) === prefix)
  if (existingIndex >= 0) return existingIndex
  // A longer prefix is more specific, so it has to be checked first.
  const nextIndex = proxyRules.findIndex((entry) => normalizeUrl(entry.urlPrefix).length < prefix.length)
  const index = nextIndex < 0 ? proxyRules.length : nextIndex
  proxyRules.splice(index, 0, rule)
  return index
}

export function getProxyRule(url: string): ProxyRule | undefined {
  const target = normalizeUrl(url)
  return config.defaults.io.proxyRules.find((rule) => {
    const prefix = normalizeUrl(rule.urlPrefix)
    return (
      target === prefix ||
      target.startsWith(prefix.endsWith('/') ? prefix : `${prefix}/`) ||
      target.startsWith(`${prefix}?`)
    )
  })
}

/** The proxy that requests to a URL have to use, or null. */
export function findProxy(url: string, isForced = false): string | null {
  const { alwaysUseProxy, proxyUrl } = config.defaults.io
  if (/^(data|blob):/i.test(url)) return null
  const configured = getProxyRule(url)?.proxyUrl ?? (((alwaysUseProxy || isForced) && proxyUrl) || null)
  const proxy = configured && withoutHash(configured)
  return proxy && isProxyTrusted(proxy, url) ? proxy : null
}

/** Tokens and passwords may only pass the page's own proxy, or one on the server that they are for. */
function isProxyTrusted(proxy: string, url: string): boolean {
  return !/[?&](token|password)=/i.test(url) || isSameOrigin(proxy) || isSameHost(proxy, url)
}

/** The URL to request, including the proxy if the page's rules require one. */
export function addProxy(url: string): string {
  const proxy = findProxy(url)
  return proxy && !url.startsWith(`${proxy}?`) ? `${proxy}?${url}` : url
}

/** Whether the page may contact a server directly: its own, or one in the cross-origin list. */
export function canUseXhr(url: string): boolean
/** The server's index in the cross-origin list, or -1. */
export function canUseXhr(url: string, returnIndex: true): number
export function canUseXhr(url: string, returnIndex = false): boolean | number {
  const index = config.defaults.io.corsEnabledServers.findIndex((entry) =>
    isSameHost(typeof entry === 'string' ? entry : entry.host, url),
  )
  return returnIndex ? index : index >= 0 || isSameOrigin(url)
}

/** Compares host and port. */
export function isSameHost(server: string, url: string): boolean {
  const host = parseServerUrl(server)?.host
  return !!host && host === parseUrl(url)?.host
}

/** The URL of a server, whose scheme may be missing. Null if it isn't a web address. */
export function parseServerUrl(value?: string): URL | null {
  // Browsers ignore line breaks and tabs in URLs, and accept backslashes.
  const text = (value ?? '').replace(/[\t\n\r]/g, '').trim()
  const url = parseUrl(/^(https?:|([a-z][a-z\d+.-]*:)?[/\\])/i.test(text) ? text : `//${text}`)
  return url && /^https?:$/.test(url.protocol) ? url : null
}

/** Whether two URLs lead to the same resource, ignoring upper and lower case, the scheme, and parameters. */
export function isSameUrl(a: string | null | undefined, b: string | null | undefined): boolean {
  const normalizePath = (url: string) => normalizeUrl(urlToObject(url).path).replace(/\/+$/, '')
  return !!a && !!b && normalizePath(a) === normalizePath(b)
}

function normalizeUrl(url: string): string {
  return (parseUrl(url)?.href ?? url)
    .replace(/^https?:/i, '')
    .replace(/\/$/, '')
    .toLowerCase()
}

export default {
  absolute: parseUrl,
  addProxy,
  addProxyRule,
  appendPath,
  canUseXhr,
  findProxy,
  getProxyRule,
  isSameHost,
  isSameUrl,
  parseServerUrl,
  urlToObject,
  withoutQuery,
}
