import { isSameOrigin } from 'toolkit/appUrl'
import type { AppConfig } from '../AppConfig'
import portalUrlUtils from '../portalUrlUtils'

/**
 * A URL can open any application that someone has stored in a portal. Such an application can't choose the server where
 * the page lets users sign in, or the proxy for its requests. Its map may still be in another portal.
 */
export default function keepPortal(stored: AppConfig, portalUrl?: string): AppConfig {
  if (!portalUrl) return stored
  const { map, portalUrl: named = '', httpProxy: { url, rules = [] } = {} } = stored
  const isKnown = (proxy?: string) =>
    !proxy || isSameOrigin(proxy) || portalUrlUtils.isSameServer(proxy, portalUrl)
  if (![url, ...rules.map(({ proxyUrl }) => proxyUrl)].every(isKnown)) delete stored.httpProxy
  if (portalUrlUtils.isSameServer(named, portalUrl)) return stored
  if (map && /^(https?:)?\/\//i.test(named)) map.portalUrl ??= named
  stored.portalUrl = portalUrl
  return stored
}
