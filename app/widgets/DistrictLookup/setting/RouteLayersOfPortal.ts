import BasicServiceBrowser, { type ServiceBrowserOptions } from 'kesto/controls/_BasicServiceBrowser'
import ServiceChooserFromPortal from 'kesto/controls/_ServiceChooserFromPortal'
import routeLayerRule from './routeLayerRule'

/** Chooses a route layer of a portal's network analysis services. */
export default class RouteLayersOfPortal extends ServiceChooserFromPortal {
  override _getItemTypes(): string[] {
    return ['Network analysis service']
  }

  override _createServiceBrowser(options: ServiceBrowserOptions): BasicServiceBrowser {
    return new BasicServiceBrowser({ ...options, rule: routeLayerRule() })
  }
}
