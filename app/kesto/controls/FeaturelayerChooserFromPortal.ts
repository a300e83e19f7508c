import type { ServiceBrowserOptions } from './_BasicServiceBrowser'
import ServiceChooserFromPortal, { type ChooserFromPortalOptions } from './_ServiceChooserFromPortal'
import FeaturelayerServiceBrowser from './FeaturelayerServiceBrowser'

/** Lets the user select layers and tables of a portal's services. */
export default class FeaturelayerChooserFromPortal extends ServiceChooserFromPortal {
  declaredClass = 'kesto.controls.FeaturelayerChooserFromPortal'

  constructor(options: ChooserFromPortalOptions = {}, node?: HTMLElement | string | null) {
    super(options, node)
    this.domNode.classList.add('kesto-service-chooser-from-portal', 'kesto-featurelayer-chooser-from-portal')
  }

  override _getItemTypes(): string[] {
    return ['Feature Service', 'Map Service']
  }

  override _createServiceBrowser(options: ServiceBrowserOptions): FeaturelayerServiceBrowser {
    return new FeaturelayerServiceBrowser(options)
  }
}
