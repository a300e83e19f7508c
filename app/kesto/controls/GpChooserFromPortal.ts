import type { ServiceBrowserOptions } from './_BasicServiceBrowser'
import ServiceChooserFromPortal, { type ChooserFromPortalOptions } from './_ServiceChooserFromPortal'
import GpServiceBrowser from './GpServiceBrowser'

/** Lets the user select tasks of a portal's geoprocessing services. */
export default class GpChooserFromPortal extends ServiceChooserFromPortal {
  declaredClass = 'kesto.controls.GpChooserFromPortal'

  constructor(options: ChooserFromPortalOptions = {}, node?: HTMLElement | string | null) {
    super(options, node)
    this.domNode.classList.add('kesto-gp-chooser-from-portal')
  }

  get gpServiceBrowser(): GpServiceBrowser {
    return this.serviceBrowser as GpServiceBrowser
  }

  override _getItemTypes(): string[] {
    return ['Geoprocessing Service']
  }

  override _createServiceBrowser(options: ServiceBrowserOptions): GpServiceBrowser {
    return new GpServiceBrowser(options)
  }
}
