import absolute from './absolute'

/**
 * The address of a file of the application, from its path below the page. Put together from texts it could be another
 * server's: a page also opens by an address whose path begins with two strokes. All know the file by one.
 */
export default function appUrl(path: string): string {
  if (!isSameOrigin(path)) throw new Error(`${path} isn't a file of this application.`)
  const url = new URL(path, document.baseURI)
  url.pathname = url.pathname.replace(/^\/+/, '/')
  return url.href
}

/** Whether an address, whole or below the page, is one of the page's own server. */
export function isSameOrigin(address: string): boolean {
  return absolute(address)?.origin === location.origin
}
