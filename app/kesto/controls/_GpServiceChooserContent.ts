import type { ServiceBrowserOptions } from './_BasicServiceBrowser'
import BasicServiceChooserContent, { type ServiceChooserOptions } from './_BasicServiceChooserContent'
import GpServiceBrowser from './GpServiceBrowser'

/** Lets the user select geoprocessing tasks by the URL of their service. */
export default class GpServiceChooserContent extends BasicServiceChooserContent {
  declaredClass = 'kesto.controls._GpServiceChooserContent'

  constructor(options: ServiceChooserOptions = {}, node?: HTMLElement | string | null) {
    super(options, node)
    this.domNode.classList.add('kesto-gp-service-chooser-content')
  }

  override get _examples(): string[] {
    return [
      'http://myserver/orlune/rest/services',
      'http://myserver/orlune/rest/services/myservice/GpServer',
      'http://sampleserver/orlune/rest/services/Elevation/CORVANE_Elevation_World/GPServer/Viewshed',
    ]
  }

  override _createServiceBrowser(options: ServiceBrowserOptions): GpServiceBrowser {
    return new GpServiceBrowser(options)
  }
}
