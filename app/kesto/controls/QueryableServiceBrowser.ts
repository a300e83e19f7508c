import serviceBrowserRuleUtils from '../serviceBrowserRuleUtils'
import BasicServiceBrowser, { type SelectedItem, type ServiceBrowserOptions } from './_BasicServiceBrowser'

/** Lists services, to select what can be queried: layers, tables, and image services. */
export default class QueryableServiceBrowser extends BasicServiceBrowser {
  declaredClass = 'kesto.controls.QueryableServiceBrowser'

  constructor(options: ServiceBrowserOptions = {}, node?: HTMLElement | string | null) {
    super({ ...options, rule: serviceBrowserRuleUtils.getQueryableServiceBrowserRule() }, node)
    this.domNode.classList.add('kesto-queryable-service-browser')
  }

  override getSelectedItems(): SelectedItem[] {
    return super.getSelectedItems().map(({ name, url, definition }) => ({ name, url, definition }))
  }
}
