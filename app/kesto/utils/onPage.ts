/** An address of the page's own server as a path: what is saved with it opens on any computer, with the services there. */
export default function onPage(url = ''): string {
  const { origin } = location
  return url.startsWith(`${origin}/`) ? url.slice(origin.length) : url
}
