import { isSameOrigin } from 'toolkit/appUrl'
import type { AppConfig } from '../AppConfig'
import portalUrlUtils from '../portalUrlUtils'

/**
 * An address opens whatever people have stored in a portal, but they don't say on what server the page has others sign
 * in, nor through what other server its requests go. The map of such an application may still lie elsewhere.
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
