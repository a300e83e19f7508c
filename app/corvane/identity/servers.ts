import { parseUrl } from '../urlUtils'

/**
 * The server that a URL belongs to: its host, and the path before the API. Tokens are only valid for one server, and a
 * host can have several.
 */
export function rootOf(url: string): string {
  const { host, pathname } = parseUrl(url) ?? { host: '', pathname: '' }
  const [, root = pathname] = /^(.*?)\/(?:sharing|rest|services|tokens|admin)(?:\/|$)/i.exec(pathname) ?? []
  return (host + root).replace(/\/+$/, '').toLowerCase()
}

/** Whether a token for `server` may be sent to `url`. */
export function belongsTo(url: string, server: string): boolean {
  const root = rootOf(server)
  const target = rootOf(url)
  // Pages and images of a portal are below its path. If a server has no path, others may be on the same host.
  return target === root || (root.includes('/') && !isApiUrl(url) && target.startsWith(`${root}/`))
}

export function isPortal(url: string): boolean {
  return /\/sharing(\/|$)/i.test(parseUrl(url)?.pathname ?? '')
}

function isApiUrl(url: string): boolean {
  return /\/(sharing|rest|services|tokens|admin)(\/|$)/i.test(parseUrl(url)?.pathname ?? '')
}

/** The server's URL without the path of its API, with the scheme of `url`. */
export function rootUrl(url: string): string {
  const { origin, pathname } = parseUrl(url)!
  const path = /^(.*?)\/(?:sharing|rest|services|tokens|admin)(?:\/|$)/i.exec(pathname)?.[1] ?? pathname
  return (origin + path).replace(/\/+$/, '')
}
