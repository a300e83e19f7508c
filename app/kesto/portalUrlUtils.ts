import basePortalUrlUtils from './shared/basePortalUrlUtils'

function getPortalServerFromLocation(): string {
  return `${window.location.protocol}//${window.location.host}`
}

function getDeployContextFromLocation(): string {
  return deployContext(window.location.pathname)
}

/** The path of the portal that a page belongs to: the part before "/home", or else before "/apps". */
export function deployContext(path: string): string {
  const end = [path.indexOf('/home'), path.indexOf('/apps')].find((index) => index >= 0) ?? 0
  const context = path.slice(0, end).replace(/^\/+|\/+$/g, '')
  return context ? `/${context}/` : '/'
}

function getPortalUrlFromLocation(): string {
  return getPortalServerFromLocation() + getDeployContextFromLocation()
}

/** Functions for the URLs of portals, including the one that the page belongs to. */
const portalUrlUtils = {
  ...basePortalUrlUtils,
  declaredClass: 'kesto.portalUrlUtils',
  getPortalServerFromLocation,
  getDeployContextFromLocation,
  getPortalUrlFromLocation,
  getPortalSignInUrlFromLocation: () => `${getPortalUrlFromLocation()}home/signin.html`,
  getRestBaseUrlFromLocation: () => `${getPortalUrlFromLocation()}sharing/rest/`,
}

export default portalUrlUtils
