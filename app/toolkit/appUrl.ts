import parseUrl from './parseUrl'

/**
 * The URL of one of the application's files, from its path relative to the page. If the page was opened with extra
 * slashes, as in `https://example.org//town/`, they are removed: `//town/a.js` alone would mean another server, and
 * each file needs a single URL.
 */
export default function appUrl(path: string): string {
  if (!isSameOrigin(path)) throw new Error(`${path} isn't a file of this application.`)
  const url = new URL(path, document.baseURI)
  url.pathname = url.pathname.replace(/^\/+/, '/')
  return url.href
}

/** Whether a URL, absolute or relative to the page, is on the page's own server. */
export function isSameOrigin(url: string): boolean {
  return parseUrl(url)?.origin === location.origin
}
