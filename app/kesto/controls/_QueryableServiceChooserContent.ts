import type { ServiceBrowserOptions } from './_BasicServiceBrowser'
import BasicServiceChooserContent from './_BasicServiceChooserContent'
import QueryableServiceBrowser from './QueryableServiceBrowser'

/** Lets the user enter the URL of a service and select what can be queried. */
export default class QueryableServiceChooserContent extends BasicServiceChooserContent {
  declaredClass = 'kesto.controls._QueryableServiceChooserContent'

  override _createServiceBrowser(options: ServiceBrowserOptions): QueryableServiceBrowser {
    return new QueryableServiceBrowser(options)
  }
}
