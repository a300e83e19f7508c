import kernel from '../kernel'

/** The URL of a portal's REST interface. By default, that of the page's own portal. */
export default function sharingUrl(portalUrl?: string | null): string {
  const url = portalUrl ? `${portalUrl.replace(/\/+$/, '')}/sharing/rest` : kernel._orluneUrl
  return url.includes('://') ? secure(url) : `${location.protocol}//${url.replace(/^\/+/, '')}`
}

/** Secure pages can't send requests over plain HTTP. */
export function secure(url: string): string {
  return location.protocol === 'https:' ? url.replace(/^http:/i, 'https:') : url
}
