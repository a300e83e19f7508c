import type { ServiceBrowserOptions } from './_BasicServiceBrowser'
import BasicServiceChooserContent from './_BasicServiceChooserContent'
import FeaturelayerServiceBrowser from './FeaturelayerServiceBrowser'

/** Chooses layers and tables by the address of their services. */
export default class FeaturelayerServiceChooserContent extends BasicServiceChooserContent {
  declaredClass = 'kesto.controls._FeaturelayerServiceChooserContent'

  override _createServiceBrowser(options: ServiceBrowserOptions): FeaturelayerServiceBrowser {
    return new FeaturelayerServiceBrowser(options)
  }
}
