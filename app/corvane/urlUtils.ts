import absolute from 'toolkit/absolute'
import { isSameOrigin } from 'toolkit/appUrl'
import config, { type ProxyRule } from './config'

export { absolute }

export interface UrlParts {
  /** The address without its query. */
  path: string
  /** The query's parameters, decoded; null without any. */
  query: Record<string, string> | null
}

export function urlToObject(address: string): UrlParts {
  const url = withoutHash(address)
  const at = url.indexOf('?')
  if (at < 0) return { path: url, query: null }
  const query = Object.fromEntries(new URLSearchParams(url.slice(at + 1)))
  return { path: url.slice(0, at), query: Object.keys(query).length ? query : null }
}

/** For messages, which people copy and logs keep: a query may hold a token. */
export function withoutQuery(url: string | null): string {
  return url?.replace(/\?.*$/s, '') ?? ''
}

/** What is put behind it would never be asked for. */
function withoutHash(url: string): string {
  return url.replace(/#.*$/s, '')
}

/** The address of something below a service's own, whose parameters stay with it. */
export function appendPath(url: string, part: string | number): string {
  const { path, query } = /^(?<path>.*?)\/*(?<query>\?.*)?$/s.exec(withoutHash(url))!.groups!
  return `${path}/${part}${query ?? ''}`
}

/** Adds a rule; its place in the list, which is that of an equal one that was there already. */
export function addProxyRule(rule: ProxyRule): number {
  const { proxyRules } = config.defaults.io
  const prefix = comparable(rule.urlPrefix)
  const known = proxyRules.findIndex((entry) => comparable(entry.urlPrefix) === prefix)
  if (known >= 0) return known
  // The longer prefix is the more precise rule and has to be asked first.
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

/** The proxy that an address has to pass; none for most. */
export function findProxy(url: string, isAsked = false): string | null {
  const { alwaysUseProxy, proxyUrl } = config.defaults.io
  if (/^(data|blob):/i.test(url)) return null
  const named = getProxyRule(url)?.proxyUrl ?? (((alwaysUseProxy || isAsked) && proxyUrl) || null)
  const proxy = named && withoutHash(named)
  return proxy && mayRead(proxy, url) ? proxy : null
}

/** Tokens and passwords pass no other proxy than the page's own, or one of the server that they are for. */
function mayRead(proxy: string, url: string): boolean {
  return !/[?&](token|password)=/i.test(url) || isSameOrigin(proxy) || isSameHost(proxy, url)
}

/** The address as it has to be asked for under the page's proxy rules. */
export function addProxy(url: string): string {
  const proxy = findProxy(url)
  return proxy && !url.startsWith(`${proxy}?`) ? `${proxy}?${url}` : url
}

/** Whether the page may ask this server directly: its own, or one of the cross-origin list. */
export function canUseXhr(url: string): boolean
/** The server's place in the cross-origin list, -1 when it isn't there. */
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

/** The address of a server, which may be named without its scheme; null for what the web doesn't lead to. */
export function serverAt(address?: string): URL | null {
  // Browsers pass over breaks, and take either stroke.
  const text = (address ?? '').replace(/[\t\n\r]/g, '').trim()
  const url = absolute(/^(https?:|([a-z][a-z\d+.-]*:)?[/\\])/i.test(text) ? text : `//${text}`)
  return url && /^https?:$/.test(url.protocol) ? url : null
}

/** Whether two addresses lead to the same, in whatever letters, by whatever scheme and with whatever parameters. */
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
