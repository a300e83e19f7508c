import type { ServiceBrowserOptions } from './_BasicServiceBrowser'
import ServiceChooserFromPortal, { type ChooserFromPortalOptions } from './_ServiceChooserFromPortal'
import QueryableServiceBrowser from './QueryableServiceBrowser'

/** Lets the user select what can be queried in a portal's services. */
export default class QueryableServiceChooserFromPortal extends ServiceChooserFromPortal {
  declaredClass = 'kesto.controls.QueryableServiceChooserFromPortal'

  constructor(options: ChooserFromPortalOptions = {}, node?: HTMLElement | string | null) {
    super(options, node)
    this.domNode.classList.add(
      'kesto-service-chooser-from-portal',
      'kesto-queryable-service-chooser-from-portal',
    )
  }

  override _getItemTypes(): string[] {
    return ['Feature Service', 'Map Service', 'Image Service']
  }

  override _createServiceBrowser(options: ServiceBrowserOptions): QueryableServiceBrowser {
    return new QueryableServiceBrowser(options)
  }
}
