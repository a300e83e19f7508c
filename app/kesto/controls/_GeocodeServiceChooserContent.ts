import type { ServiceBrowserOptions } from './_BasicServiceBrowser'
import BasicServiceChooserContent, { type ServiceChooserOptions } from './_BasicServiceChooserContent'
import GeocodeServiceBrowser from './GeocodeServiceBrowser'

/** Lets the user select geocoding services by URL. */
export default class GeocodeServiceChooserContent extends BasicServiceChooserContent {
  declaredClass = 'kesto.controls._GeocodeServiceChooserContent'

  constructor(options: ServiceChooserOptions = {}, node?: HTMLElement | string | null) {
    super(options, node)
    this.domNode.classList.add('kesto-geocode-service-chooser-content')
  }

  override get _examples(): string[] {
    return [
      'http://myserver/orlune/rest/services',
      'http://myserver/orlune/rest/services/folder',
      'http://myserver/orlune/rest/services/myservice/GeocodeServer',
    ]
  }

  override _createServiceBrowser(options: ServiceBrowserOptions): GeocodeServiceBrowser {
    return new GeocodeServiceBrowser(options)
  }
}
