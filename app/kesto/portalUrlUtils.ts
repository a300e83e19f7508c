import basePortalUrlUtils from './shared/basePortalUrlUtils'

function getPortalServerFromLocation(): string {
  return `${window.location.protocol}//${window.location.host}`
}

function getDeployContextFromLocation(): string {
  return deployContext(window.location.pathname)
}

/** The path of the portal that a page lies in: what stands before "/home", else before "/apps". */
export function deployContext(path: string): string {
  const place = [path.indexOf('/home'), path.indexOf('/apps')].find((index) => index >= 0) ?? 0
  const context = path.slice(0, place).replace(/^\/+|\/+$/g, '')
  return context ? `/${context}/` : '/'
}

function getPortalUrlFromLocation(): string {
  return getPortalServerFromLocation() + getDeployContextFromLocation()
}

/** How portals are addressed, also the one that the page itself lies in. */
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
