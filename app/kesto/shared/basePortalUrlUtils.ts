import { parseServerUrl } from 'corvane/urlUtils'

/** The hosts of the online portal, including their subdomains. They depend on the deployment. */
export const onlineHosts = ['orlune.com']

/**
 * The standard form of a portal's URL, for comparisons: with a scheme and path, but no slash at the end. Empty if it
 * isn't a web URL.
 */
function getStandardPortalUrl(portalUrl: string): string {
  const { origin, pathname } = parseServerUrl(portalUrl) ?? { origin: '', pathname: '' }
  // The portal's pages and its API are below the portal's URL.
  return origin + pathname.replace(/\/(?:sharing(?:\/rest)?|home)(?:\/.*)?$/i, '').replace(/\/+$/, '')
}

/** Removes the scheme, so that the URL starts with "//" and works with both. */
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
  return parseServerUrl(url)?.origin ?? ''
}

function isOrlunecom(server: string): boolean {
  const host = parseServerUrl(server)?.hostname ?? ''
  return onlineHosts.some((online) => host === online || host.endsWith(`.${online}`))
}

/** Ignores the scheme. */
function isSameServer(url: string, other: string): boolean {
  const [host, otherHost] = [url, other].map((value) => parseServerUrl(value)?.host)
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

/** The URL of a part of the portal, or an empty string if there is no portal. */
function appendToPortalUrl(portalUrl: string, path: string): string {
  const standardUrl = getStandardPortalUrl(portalUrl)
  return standardUrl && `${standardUrl}/${path}`
}

/** Functions for the URLs of portals. */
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
  getSharingUrl: (portalUrl: string) => appendToPortalUrl(portalUrl, 'sharing/rest'),
  getPortalSelfInfoUrl: (portalUrl: string) => appendToPortalUrl(portalUrl, 'sharing/rest/portals/self'),
  getCommunitySelfUrl: (portalUrl: string) => appendToPortalUrl(portalUrl, 'sharing/rest/community/self'),
  getBaseItemUrl: (portalUrl: string) => appendToPortalUrl(portalUrl, 'sharing/rest/content/items'),
  getPortalProxyUrl: (portalUrl: string) => appendToPortalUrl(portalUrl, 'sharing/proxy'),
  getNewPrintUrl: (portalUrl: string) =>
    setHttpProtocol(appendToPortalUrl(portalUrl, 'sharing/tools/newPrint')),
  getItemUrl: (portalUrl: string, itemId: string) =>
    appendToPortalUrl(portalUrl, `sharing/rest/content/items/${encodeURIComponent(itemId)}`),
  getItemDetailsPageUrl: (portalUrl: string, itemId: string) =>
    appendToPortalUrl(portalUrl, `home/item.html?id=${encodeURIComponent(itemId)}`),
}

export default basePortalUrlUtils
