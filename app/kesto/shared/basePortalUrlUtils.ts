import { serverAt } from 'corvane/urlUtils'

/** The hosts of the online portal, with all that lies below them. A setting of the deployment. */
export const onlineHosts = ['orlune.com']

/**
 * The one form in which portals are compared: with a scheme and a path, without a slash at its end. Empty for what is no
 * address of the web.
 */
function getStandardPortalUrl(portalUrl: string): string {
  const { origin, pathname } = serverAt(portalUrl) ?? { origin: '', pathname: '' }
  // The portal's own pages and its interface lie below the portal's address.
  return origin + pathname.replace(/\/(?:sharing(?:\/rest)?|home)(?:\/.*)?$/i, '').replace(/\/+$/, '')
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
  return serverAt(url)?.origin ?? ''
}

function isOrlunecom(server: string): boolean {
  const host = serverAt(server)?.hostname ?? ''
  return onlineHosts.some((online) => host === online || host.endsWith(`.${online}`))
}

/** Whatever their schemes. */
function isSameServer(url: string, other: string): boolean {
  const [host, otherHost] = [url, other].map((address) => serverAt(address)?.host)
  return !!host && host === otherHost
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
