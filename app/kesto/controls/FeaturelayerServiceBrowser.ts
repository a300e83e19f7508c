import serviceBrowserRuleUtils from '../serviceBrowserRuleUtils'
import BasicServiceBrowser, { type SelectedItem, type ServiceBrowserOptions } from './_BasicServiceBrowser'

export interface FeaturelayerServiceBrowserOptions extends ServiceBrowserOptions {
  /** Any of "point", "polyline", and "polygon"; all three by default. */
  types?: string[]
  /** `false` also shows layers that can't be queried. */
  isSupportQuery?: boolean
}

/** Lists map and feature services, to select layers and tables. */
export default class FeaturelayerServiceBrowser extends BasicServiceBrowser {
  declaredClass = 'kesto.controls.FeaturelayerServiceBrowser'

  constructor(options: FeaturelayerServiceBrowserOptions = {}, node?: HTMLElement | string | null) {
    const { types, isSupportQuery = true } = options
    const rule = serviceBrowserRuleUtils.getFeaturelayerServiceBrowserRule(types, isSupportQuery)
    super({ ...options, rule }, node)
    this.domNode.classList.add('kesto-featurelayer-service-browser')
  }

  override getSelectedItems(): SelectedItem[] {
    return super.getSelectedItems().map(({ name, url, definition }) => ({ name, url, definition }))
  }
}
