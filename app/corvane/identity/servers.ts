import { absolute } from '../urlUtils'

/**
 * The server that an address belongs to, as its host and the path before the interface: tokens are good for one
 * server, and one host may carry several.
 */
export function rootOf(url: string): string {
  const { host, pathname } = absolute(url) ?? { host: '', pathname: '' }
  const [, root = pathname] = /^(.*?)\/(?:sharing|rest|services|tokens|admin)(?:\/|$)/i.exec(pathname) ?? []
  return (host + root).replace(/\/+$/, '').toLowerCase()
}

/** Whether a token for `server` may travel to `url`. */
export function belongsTo(url: string, server: string): boolean {
  const root = rootOf(server)
  const asked = rootOf(url)
  // A page or a picture of a portal lies below it; a bare host says nothing about what lies on it.
  return asked === root || (root.includes('/') && !isInterface(url) && asked.startsWith(`${root}/`))
}

export function isPortal(url: string): boolean {
  return /\/sharing(\/|$)/i.test(absolute(url)?.pathname ?? '')
}

function isInterface(url: string): boolean {
  return /\/(sharing|rest|services|tokens|admin)(\/|$)/i.test(absolute(url)?.pathname ?? '')
}

/** The server's address up to its interface, with the scheme of `url`. */
export function rootUrl(url: string): string {
  const { origin, pathname } = absolute(url)!
  const path = /^(.*?)\/(?:sharing|rest|services|tokens|admin)(?:\/|$)/i.exec(pathname)?.[1] ?? pathname
  return (origin + path).replace(/\/+$/, '')
}
