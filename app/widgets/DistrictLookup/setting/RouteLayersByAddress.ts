import BasicServiceBrowser, { type ServiceBrowserOptions } from 'kesto/controls/_BasicServiceBrowser'
import BasicServiceChooserContent from 'kesto/controls/_BasicServiceChooserContent'
import texts from './nls/strings.json'
import routeLayerRule from './routeLayerRule'

/** Chooses a route layer by its address or that of its service. */
export default class RouteLayersByAddress extends BasicServiceChooserContent {
  override get _examples(): string[] {
    const { hintRouteURL1, hintRouteURL2 } = texts.networkServiceChooser
    return [hintRouteURL1, hintRouteURL2]
  }

  override _createServiceBrowser(options: ServiceBrowserOptions): BasicServiceBrowser {
    return new BasicServiceBrowser({ ...options, rule: routeLayerRule() })
  }
}
