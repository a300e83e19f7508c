import BasicServiceBrowser, { type ServiceBrowserOptions } from '../_BasicServiceBrowser'
import BasicServiceChooserContent from '../_BasicServiceChooserContent'
import createRouteLayerRule from './createRouteLayerRule'

/** Lets the user select a route layer by its own URL or by that of its service. */
export default class RouteLayersByUrl extends BasicServiceChooserContent {
  override get _examples(): string[] {
    const { hintRouteURL1, hintRouteURL2 } = kestoNls.networkServiceChooser
    return [hintRouteURL1, hintRouteURL2]
  }

  override _createServiceBrowser(options: ServiceBrowserOptions): BasicServiceBrowser {
    return new BasicServiceBrowser({ ...options, rule: createRouteLayerRule() })
  }
}
