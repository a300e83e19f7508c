import absolute from 'toolkit/absolute'
import { isSameOrigin } from 'toolkit/appUrl'
import config, { type ProxyRule } from './config'

export { absolute }

export interface UrlParts {
  /** The URL without its query. */
  path: string
  /** The query's parameters, decoded. Null if there are none. */
  query: Record<string, string> | null
}

export function urlToObject(address: string): UrlParts {
  const url = withoutHash(address)
  const at = url.indexOf('?')
  if (at < 0) return { path: url, query: null }
  const query = Object.fromEntries(new URLSearchParams(url.slice(at + 1)))
  return { path: url.slice(0, at), query: Object.keys(query).length ? query : null }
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
  const prefix = comparable(rule.urlPrefix)
  const known = proxyRules.findIndex((entry) => comparable(entry.urlPrefix) === prefix)
  if (known >= 0) return known
  // A longer prefix is more specific, so it has to be checked first.
  const next = proxyRules.findIndex((entry) => comparable(entry.urlPrefix).length < prefix.length)
  const index = next < 0 ? proxyRules.length : next
  proxyRules.splice(index, 0, rule)
  return index
}

export function getProxyRule(url: string): ProxyRule | undefined {
  const address = comparable(url)
  return config.defaults.io.proxyRules.find((rule) => {
    const prefix = comparable(rule.urlPrefix)
    return (
      address === prefix ||
      address.startsWith(prefix.endsWith('/') ? prefix : `${prefix}/`) ||
      address.startsWith(`${prefix}?`)
    )
  })
}

/** The proxy that requests to a URL have to use, or null. */
export function findProxy(url: string, isAsked = false): string | null {
  const { alwaysUseProxy, proxyUrl } = config.defaults.io
  if (/^(data|blob):/i.test(url)) return null
  const named = getProxyRule(url)?.proxyUrl ?? (((alwaysUseProxy || isAsked) && proxyUrl) || null)
  const proxy = named && withoutHash(named)
  return proxy && mayRead(proxy, url) ? proxy : null
}

/** Tokens and passwords may only pass the page's own proxy, or one on the server that they are for. */
function mayRead(proxy: string, url: string): boolean {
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
export function canUseXhr(url: string, givesIndex: true): number
export function canUseXhr(url: string, givesIndex = false): boolean | number {
  const index = config.defaults.io.corsEnabledServers.findIndex((entry) =>
    isSameHost(typeof entry === 'string' ? entry : entry.host, url),
  )
  return givesIndex ? index : index >= 0 || isSameOrigin(url)
}

/** Compares host and port. */
export function isSameHost(server: string, url: string): boolean {
  const host = serverAt(server)?.host
  return !!host && host === absolute(url)?.host
}

/** The URL of a server, whose scheme may be missing. Null if it isn't a web address. */
export function serverAt(address?: string): URL | null {
  // Browsers ignore line breaks and tabs in URLs, and accept backslashes.
  const text = (address ?? '').replace(/[\t\n\r]/g, '').trim()
  const url = absolute(/^(https?:|([a-z][a-z\d+.-]*:)?[/\\])/i.test(text) ? text : `//${text}`)
  return url && /^https?:$/.test(url.protocol) ? url : null
}

/** Whether two URLs lead to the same resource, ignoring upper and lower case, the scheme, and parameters. */
export function isSameAddress(a: string | null | undefined, b: string | null | undefined): boolean {
  const bare = (url: string) => comparable(urlToObject(url).path).replace(/\/+$/, '')
  return !!a && !!b && bare(a) === bare(b)
}

function comparable(url: string): string {
  return (absolute(url)?.href ?? url)
    .replace(/^https?:/i, '')
    .replace(/\/$/, '')
    .toLowerCase()
}

export default {
  absolute,
  addProxy,
  addProxyRule,
  appendPath,
  canUseXhr,
  findProxy,
  getProxyRule,
  isSameAddress,
  isSameHost,
  serverAt,
  urlToObject,
  withoutQuery,
}
