import { isSameOrigin } from 'toolkit/appUrl'
import type { AppConfig } from '../AppConfig'
import portalUrlUtils from '../portalUrlUtils'

/**
 * A URL can open any application that someone has stored in a portal. Such an application can't choose the server where
 * the page lets users sign in, or the proxy for its requests. Its map may still be in another portal.
 */
export default function enforcePortal(stored: AppConfig, portalUrl?: string): AppConfig {
  if (!portalUrl) return stored
  const { map, portalUrl: storedPortalUrl = '', httpProxy: { url, rules = [] } = {} } = stored
  const isAllowed = (proxy?: string) =>
    !proxy || isSameOrigin(proxy) || portalUrlUtils.isSameServer(proxy, portalUrl)
  if (![url, ...rules.map(({ proxyUrl }) => proxyUrl)].every(isAllowed)) delete stored.httpProxy
  if (portalUrlUtils.isSameServer(storedPortalUrl, portalUrl)) return stored
  if (map && /^(https?:)?\/\//i.test(storedPortalUrl)) map.portalUrl ??= storedPortalUrl
  stored.portalUrl = portalUrl
  return stored
}
