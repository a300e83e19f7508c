import Control from 'toolkit/Control'
import portalUrlUtils from '../portalUrlUtils'
import setAriaDisabled from '../utils/setAriaDisabled'
import showFailure from '../utils/showFailure'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import type BasicServiceBrowser from './_BasicServiceBrowser'
import type { SelectedItem, ServiceBrowserOptions } from './_BasicServiceBrowser'
import ItemSelector from './ItemSelector'
import './css/serviceChooserFromPortal.css'

export interface ChooserFromPortalOptions extends WidgetOptions {
  portalUrl?: string
  /** Whether more than one leaf can be selected. */
  multiple?: boolean
}

const template = `
<div>
  <div class="selector" data-attach-point="selectorNode"></div>
  <div class="browser" tabindex="-1" hidden data-attach-point="browserNode">
    <p role="alert" hidden data-attach-point="errorNode"></p>
  </div>
  <div class="footer">
    <button type="button" class="kesto-btn kesto-btn-vacation" hidden data-attach-point="backButton">\${back}</button>
    <button type="button" class="kesto-btn" data-attach-point="nextButton">\${next}</button>
    <button type="button" class="kesto-btn" hidden data-attach-point="okButton">\${ok}</button>
    <button type="button" class="kesto-btn kesto-btn-vacation" data-attach-point="cancelButton">\${cancel}</button>
  </div>
</div>`

/** Lets the user select a portal item, and then something in its service. The caller closes it on "ok" and "cancel". */
export default abstract class ServiceChooserFromPortal extends Control<{
  next: []
  back: []
  ok: [items: SelectedItem[]]
  cancel: []
}> {
  readonly selector: ItemSelector
  readonly serviceBrowser: BasicServiceBrowser
  private selectorNode = this.attached('selectorNode')
  private browserNode = this.attached('browserNode')
  private errorNode = this.attached('errorNode')
  private nextButton = this.attached('nextButton')
  private okButton = this.attached('okButton')
  /** Counts the services that were opened, to ignore the results of earlier ones. */
  #browseCount = 0

  constructor(options: ChooserFromPortalOptions = {}, node?: HTMLElement | string | null) {
    super({ template, texts: kestoNls.common, baseClass: 'kesto-chooser-from-portal' }, node)
    applyWidgetOptions(this, options)
    const portalUrl = portalUrlUtils.getStandardPortalUrl(options.portalUrl ?? '')
    this.selector = this.own(new ItemSelector({ portalUrl, itemTypes: this._getItemTypes() }))
    this.selector.on('item-selected', () => setAriaDisabled(this.nextButton, false))
    this.selector.on('none-item-selected', () => setAriaDisabled(this.nextButton, true))
    this.selector.placeAt(this.selectorNode).startup()
    this.serviceBrowser = this.own(this._createServiceBrowser({ multiple: options.multiple === true }))
    this.serviceBrowser.on('tree-click', () => this.updateOkButton())
    this.serviceBrowser.placeAt(this.browserNode).startup()
    this.listen(this.nextButton, 'click', () => this.goForward())
    this.listen(this.attached('backButton'), 'click', () => this.goBack())
    this.listen(this.okButton, 'click', () => {
      const items = this.getSelectedItems()
      if (items.length) this.emit('ok', items)
    })
    this.listen(this.attached('cancelButton'), 'click', () => this.emit('cancel'))
    setAriaDisabled(this.nextButton, true)
    this.updateOkButton()
  }

  /** The types of portal items to select from. */
  abstract _getItemTypes(): string[]

  abstract _createServiceBrowser(options: ServiceBrowserOptions): BasicServiceBrowser

  getSelectedItems(): SelectedItem[] {
    return this.serviceBrowser.getSelectedItems()
  }

  private goForward(): void {
    const item = this.selector.getSelectedItem()
    if (!item) return
    this.showStep(2)
    this.browserNode.focus()
    void this.browse(String(item['url'] || item['item'] || ''))
    this.emit('next')
  }

  private goBack(): void {
    this.#browseCount++
    this.serviceBrowser.reset()
    this.showStep(1)
    this.selector.domNode.querySelector<HTMLElement>('[aria-pressed="true"]')?.focus()
    this.emit('back')
  }

  private showStep(step: 1 | 2): void {
    this.selectorNode.hidden = this.nextButton.hidden = step === 2
    this.browserNode.hidden = this.attached('backButton').hidden = this.okButton.hidden = step === 1
    showFailure(this.errorNode)
    this.updateOkButton()
  }

  private async browse(url: string): Promise<void> {
    showFailure(this.errorNode)
    const browser = this.serviceBrowser
    browser.reset()
    const browseId = ++this.#browseCount
    const isCurrent = () => browseId === this.#browseCount && !this.destroyed
    try {
      await browser.setUrl(url)
      // Keyboard users continue in the tree.
      if (isCurrent() && document.activeElement === this.browserNode)
        browser.tree.getAllTreeNodeWidgets()[0]?.focus()
    } catch {
      const text = kestoNls.featureLayerChooserFromPortal.failed
      if (isCurrent()) showFailure(this.errorNode, text, () => void this.browse(url))
    }
    if (isCurrent()) this.updateOkButton()
  }

  private updateOkButton(): void {
    setAriaDisabled(this.okButton, !this.getSelectedItems().length)
  }
}
