const root = /^.*?\/rest\/services/i

/** An address as somebody typed it, made whole; nothing where it can't lead into a services directory. */
export function readServiceAddress(url: unknown): string | null {
  if (typeof url !== 'string') return null
  const address = url.trim().replace(/[\s/]+$/, '')
  return root.test(address) ? complete(address) : null
}

/** A path lies on the page's own host. A page that came over https can't ask any other way. */
function complete(address: string): string {
  if (/^https?:\/\//i.test(address)) return address
  const { origin, protocol } = location
  if (address.startsWith('//')) return protocol + address
  return address.startsWith('/') ? origin + address : `${protocol}//${address}`
}

export function isServicesRoot(address: string): boolean {
  return /rest\/services$/i.test(address)
}

/** The directory that an address lies in. */
export function servicesRootOf(address: string): string {
  return root.exec(address)?.[0] ?? ''
}

/** Whether an address names the directory, a folder, or a service of a supported type, perhaps with what lies in it. */
export function mayHoldServices(url: string, isSupported: (type: string) => boolean): boolean {
  const below = /\/rest\/services(?<path>.*)$/i.exec(url)?.groups?.['path']
  if (below === undefined) return false
  const [, type, other] = below.replace(/^\/+|\/+$/g, '').split('/')
  return type === undefined || isSupported(type) || (other !== undefined && isSupported(other))
}
