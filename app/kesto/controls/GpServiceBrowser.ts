import serviceBrowserRuleUtils from '../serviceBrowserRuleUtils'
import BasicServiceBrowser, { type SelectedItem, type ServiceBrowserOptions } from './_BasicServiceBrowser'

/** Lists geoprocessing services, to select tasks. */
export default class GpServiceBrowser extends BasicServiceBrowser {
  declaredClass = 'kesto.controls.GpServiceBrowser'

  constructor(options: ServiceBrowserOptions = {}, node?: HTMLElement | string | null) {
    super({ ...options, rule: serviceBrowserRuleUtils.getGpServiceBrowserRule() }, node)
    this.domNode.classList.add('kesto-gp-service-browser')
  }

  override getSelectedItems(): SelectedItem[] {
    return super.getSelectedItems().map(({ name, url }) => ({ name, url }))
  }
}
