import parseUrl from 'toolkit/parseUrl'

/** Removes the host from URLs of the page's own server, so that saved settings work on other servers, too. */
export default function removeOwnHost(url = ''): string {
  const path = url.replace(/^(?:https?:)?\/\/[^/?#]+(?=\/)/i, '')
  // Without its host, the path may lead to another server.
  return [url, path].every((value) => parseUrl(value)?.host === location.host) ? path : url
}
