import serviceBrowserRuleUtils from '../serviceBrowserRuleUtils'
import BasicServiceBrowser, { type SelectedItem, type ServiceBrowserOptions } from './_BasicServiceBrowser'

/** Lists geocoding services to choose from. */
export default class GeocodeServiceBrowser extends BasicServiceBrowser {
  declaredClass = 'kesto.controls.GeocodeServiceBrowser'

  constructor(options: ServiceBrowserOptions = {}, node?: HTMLElement | string | null) {
    super({ ...options, rule: serviceBrowserRuleUtils.getGeocodeServiceBrowserRule() }, node)
    this.domNode.classList.add('kesto-geocode-service-browser')
  }

  override getSelectedItems(): SelectedItem[] {
    return super.getSelectedItems().map(({ name, url }) => ({ name, url }))
  }
}
