import BasicServiceBrowser, { type ServiceBrowserOptions } from '../_BasicServiceBrowser'
import ServiceChooserFromPortal from '../_ServiceChooserFromPortal'
import createRouteLayerRule from './createRouteLayerRule'

/** Lets the user select a route layer from a portal's network analysis services. */
export default class RouteLayersFromPortal extends ServiceChooserFromPortal {
  override _getItemTypes(): string[] {
    return ['Network analysis service']
  }

  override _createServiceBrowser(options: ServiceBrowserOptions): BasicServiceBrowser {
    return new BasicServiceBrowser({ ...options, rule: createRouteLayerRule() })
  }
}
