import kernel from '../kernel'

/** Where a portal's interface lies; without an address, that of the page's own portal. */
export default function sharingUrl(portalUrl?: string | null): string {
  const url = portalUrl ? `${portalUrl.replace(/\/+$/, '')}/sharing/rest` : kernel._orluneUrl
  return url.includes('://') ? secure(url) : `${location.protocol}//${url.replace(/^\/+/, '')}`
}

/** A secure page can't ask anything over plain http. */
export function secure(url: string): string {
  return location.protocol === 'https:' ? url.replace(/^http:/i, 'https:') : url
}
