import type { ServiceBrowserOptions } from './_BasicServiceBrowser'
import BasicServiceChooserContent from './_BasicServiceChooserContent'
import FeaturelayerServiceBrowser from './FeaturelayerServiceBrowser'

/** Lets the user select layers and tables by the URL of their service. */
export default class FeaturelayerServiceChooserContent extends BasicServiceChooserContent {
  declaredClass = 'kesto.controls._FeaturelayerServiceChooserContent'

  override _createServiceBrowser(options: ServiceBrowserOptions): FeaturelayerServiceBrowser {
    return new FeaturelayerServiceBrowser(options)
  }
}
