/** The hosts of the online portal, with all that lies below them. A setting of the deployment. */
export const onlineHosts = ['orlune.com']

/** The one form in which portals are compared: with a scheme and a path, without a slash at its end. */
function getStandardPortalUrl(portalUrl: string): string {
  const text = (portalUrl ?? '').trim()
  if (!text) return ''
  const url = withScheme(text)
  const match = /^(https?:)\/\/([^/?#]*)([^?#]*)/i.exec(url)
  if (!match) return url.replace(/\/+$/, '')
  const [, scheme, host, path] = match as unknown as [string, string, string, string]
  // The portal's own pages and its interface lie below the portal's address.
  const own = path.replace(/\/(?:sharing(?:\/rest)?|home)(?:\/.*)?$/i, '').replace(/\/+$/, '')
  return `${scheme.toLowerCase()}//${host.toLowerCase()}${own}`
}

/** An address without a scheme takes the page's; one that is a path only, the page's server too. */
function withScheme(address: string): string {
  if (/^\/(?!\/)/.test(address)) return `${globalThis.location?.origin ?? ''}${address}`
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(address)) return address
  const scheme = globalThis.location?.protocol === 'http:' ? 'http:' : 'https:'
  return `${scheme}//${address.replace(/^\/\//, '')}`
}

/** The address as it holds for both schemes: it begins with "//". */
function removeProtocol(url: string): string {
  return url.replace(/^https?:(?=\/\/)/i, '')
}

function setHttpsProtocol(url: string): string {
  return `https://${afterScheme(url)}`
}

function setHttpProtocol(url: string): string {
  return `http://${afterScheme(url)}`
}

function afterScheme(url: string): string {
  return url.replace(/^(?:https?:)?\/\//i, '')
}

function getServerByUrl(url: string): string {
  const text = (url ?? '').trim()
  return text ? (/^https?:\/\/[^/?#]+/i.exec(withScheme(text))?.[0] ?? '') : ''
}

function hostOf(url: string): string {
  return afterScheme(getServerByUrl(url)).toLowerCase()
}

function isOrlunecom(server: string): boolean {
  const host = hostOf(server).replace(/:\d+$/, '')
  return onlineHosts.some((online) => host === online || host.endsWith(`.${online}`))
}

function isSameServer(url: string, other: string): boolean {
  return hostOf(url) !== '' && hostOf(url) === hostOf(other)
}

function isSamePortalUrl(url: string, other: string): boolean {
  return removeProtocol(getStandardPortalUrl(url)) === removeProtocol(getStandardPortalUrl(other))
}

function updateUrlProtocolByOtherUrl(url: string, other: string): string {
  if (/^https:/i.test(other)) return setHttpsProtocol(url)
  if (/^http:/i.test(other)) return setHttpProtocol(url)
  return url
}

/** The address of a part of the portal, or the empty text where there is no portal. */
function below(portalUrl: string, path: string): string {
  const portal = getStandardPortalUrl(portalUrl)
  return portal && `${portal}/${path}`
}

/** How portals are addressed; texts in, texts and booleans out. */
const basePortalUrlUtils = {
  getStandardPortalUrl,
  setHttpsProtocol,
  setHttpProtocol,
  getServerByUrl,
  isOrlunecom,
  isOnline: (portalUrl: string) => isOrlunecom(getServerByUrl(portalUrl)),
  removeProtocol,
  isSameServer,
  isSamePortalUrl,
  updateUrlProtocolByOtherUrl,
  getSharingUrl: (portalUrl: string) => below(portalUrl, 'sharing/rest'),
  getPortalSelfInfoUrl: (portalUrl: string) => below(portalUrl, 'sharing/rest/portals/self'),
  getCommunitySelfUrl: (portalUrl: string) => below(portalUrl, 'sharing/rest/community/self'),
  getBaseItemUrl: (portalUrl: string) => below(portalUrl, 'sharing/rest/content/items'),
  getPortalProxyUrl: (portalUrl: string) => below(portalUrl, 'sharing/proxy'),
  getNewPrintUrl: (portalUrl: string) => setHttpProtocol(below(portalUrl, 'sharing/tools/newPrint')),
  getItemUrl: (portalUrl: string, itemId: string) =>
    below(portalUrl, `sharing/rest/content/items/${encodeURIComponent(itemId)}`),
  getItemDetailsPageUrl: (portalUrl: string, itemId: string) =>
    below(portalUrl, `home/item.html?id=${encodeURIComponent(itemId)}`),
}

export default basePortalUrlUtils
