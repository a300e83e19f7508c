const root = /^.*?\/rest\/services/i

/** Completes a URL that the user typed. Returns null if it can't be in a services directory. */
export function readServiceAddress(url: unknown): string | null {
  if (typeof url !== 'string') return null
  const address = url.trim().replace(/[\s/]+$/, '')
  return root.test(address) ? complete(address) : null
}

/**
 * A path is on the page's own host. Without a protocol, use that of the page, because an HTTPS page can't request HTTP.
 */
function complete(address: string): string {
  if (/^https?:\/\//i.test(address)) return address
  const { origin, protocol } = location
  if (address.startsWith('//')) return protocol + address
  return address.startsWith('/') ? origin + address : `${protocol}//${address}`
}

export function isServicesRoot(address: string): boolean {
  return /rest\/services$/i.test(address)
}

/** The services directory that a URL is in. */
export function servicesRootOf(address: string): string {
  return root.exec(address)?.[0] ?? ''
}

/**
 * Whether a URL may be that of the directory, a folder, a service of a supported type, or something in such a service.
 */
export function mayHoldServices(url: string, isSupported: (type: string) => boolean): boolean {
  const below = /\/rest\/services(?<path>.*)$/i.exec(url)?.groups?.['path']
  if (below === undefined) return false
  const [, type, other] = below.replace(/^\/+|\/+$/g, '').split('/')
  return type === undefined || isSupported(type) || (other !== undefined && isSupported(other))
}
