import type { ServiceBrowserOptions } from './_BasicServiceBrowser'
import BasicServiceChooserContent from './_BasicServiceChooserContent'
import QueryableServiceBrowser from './QueryableServiceBrowser'

/** Chooses what can be queried by the address of its services. */
export default class QueryableServiceChooserContent extends BasicServiceChooserContent {
  declaredClass = 'kesto.controls._QueryableServiceChooserContent'

  override _createServiceBrowser(options: ServiceBrowserOptions): QueryableServiceBrowser {
    return new QueryableServiceBrowser(options)
  }
}
