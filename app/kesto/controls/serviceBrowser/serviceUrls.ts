const rootPattern = /^.*?\/rest\/services/i

/** Completes a URL that the user typed. Returns null if it can't be in a services directory. */
export function parseServiceUrl(url: unknown): string | null {
  if (typeof url !== 'string') return null
  const trimmed = url.trim().replace(/[\s/]+$/, '')
  return rootPattern.test(trimmed) ? completeUrl(trimmed) : null
}

/**
 * A path is on the page's own host. Without a protocol, use that of the page, because an HTTPS page can't request HTTP.
 */
function completeUrl(url: string): string {
  if (/^https?:\/\//i.test(url)) return url
  const { origin, protocol } = location
  if (url.startsWith('//')) return protocol + url
  return url.startsWith('/') ? origin + url : `${protocol}//${url}`
}

export function isServicesRoot(url: string): boolean {
  return /rest\/services$/i.test(url)
}

/** The services directory that a URL is in. */
export function servicesRootOf(url: string): string {
  return rootPattern.exec(url)?.[0] ?? ''
}

/**
 * Whether a URL may be that of the directory, a folder, a service of a supported type, or something in such a service.
 */
export function mayContainServices(url: string, isSupported: (type: string) => boolean): boolean {
  const servicePath = /\/rest\/services(?<path>.*)$/i.exec(url)?.groups?.['path']
  if (servicePath === undefined) return false
  const [, type, typeInFolder] = servicePath.replace(/^\/+|\/+$/g, '').split('/')
  return type === undefined || isSupported(type) || (typeInFolder !== undefined && isSupported(typeInFolder))
}
