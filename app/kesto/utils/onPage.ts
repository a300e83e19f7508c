import absolute from 'toolkit/absolute'

/** An address of the page's own server as a path: what is saved with it opens on any computer, with the services there. */
export default function onPage(url = ''): string {
  const path = url.replace(/^(?:https?:)?\/\/[^/?#]+(?=\/)/i, '')
  // Alone it may lead to another server.
  return [url, path].every((address) => absolute(address)?.host === location.host) ? path : url
}
