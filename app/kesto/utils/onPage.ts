/** An address of the page's own server as a path: what is saved with it opens on any computer, with the services there. */
export default function onPage(url = ''): string {
  const [whole = '', host] = /^(?:https?:)?\/\/([^/?#]+)(?=\/(?!\/))/i.exec(url) ?? []
  return host?.toLowerCase() === location.host ? url.slice(whole.length) : url
}
