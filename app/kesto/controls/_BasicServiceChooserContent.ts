import Control from 'toolkit/Control'
import make from 'toolkit/make'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import type BasicServiceBrowser from './_BasicServiceBrowser'
import type { SelectedItem, ServiceBrowserOptions } from './_BasicServiceBrowser'
import { mayContainServices } from './serviceBrowser/serviceUrls'
import URLInput from './URLInput'
import './css/serviceChooserContent.css'

export interface ServiceChooserOptions extends WidgetOptions {
  /** The initial text of the URL field. It isn't requested yet. */
  url?: string
  /** Whether more than one item can be selected. */
  multiple?: boolean
}

const template = `
<div>
  <div class="address">
    <div data-attach-point="urlNode"></div>
    <button type="button" class="kesto-btn" data-attach-point="validateButton">\${validate}</button>
  </div>
  <div class="examples" data-attach-point="examplesNode"><span>\${example}</span></div>
  <div class="error-section" role="alert" data-attach-point="errorNode"></div>
  <div class="browser" data-attach-point="browserNode"></div>
  <div class="buttons">
    <button type="button" class="kesto-btn" data-attach-point="okButton">\${ok}</button>
    <button type="button" class="kesto-btn kesto-btn-vacation" data-attach-point="cancelButton">\${cancel}</button>
  </div>
</div>`

/** Lets the user select from a services directory by URL. The caller has to close it on "ok" and "cancel". */
export default abstract class BasicServiceChooserContent extends Control<{
  'validate-click': undefined
  ok: [items: SelectedItem[]]
  cancel: undefined
}> {
  url: string
  readonly multiple: boolean
  readonly serviceBrowser: BasicServiceBrowser
  readonly urlInput: URLInput
  private validateButton = this.attached<HTMLButtonElement>('validateButton')
  private okButton = this.attached<HTMLButtonElement>('okButton')
  private errorNode = this.attached('errorNode')

  constructor(options: ServiceChooserOptions = {}, node?: HTMLElement | string | null) {
    const texts = { ...kestoNls.common, ...kestoNls.basicServiceChooser }
    super({ template, texts, baseClass: 'kesto-basic-service-chooser-content' }, node)
    applyWidgetOptions(this, options)
    this.url = options.url ?? ''
    this.multiple = !!options.multiple
    this.showExamples()

    const { multiple } = this
    const _onTreeClick = () => this.updateOkButton()
    this.serviceBrowser = this.own(this._createServiceBrowser({ multiple, _onTreeClick }))
    this.serviceBrowser.placeAt(this.attached('browserNode')).startup()
    this.own(this.serviceBrowser.on('error', (message) => this.showError(message)))

    const isSupported = (type: string) => this.serviceBrowser.isServiceTypeSupported(type)
    const validator = (url: string) => mayContainServices(url, isSupported)
    this.urlInput = this.own(new URLInput({ label: texts.url, validator }, this.attached('urlNode')))
    this.own(this.urlInput.on('change', () => this.updateValidateButton()))
    this.listen(this.urlInput.inputNode, 'input', () => this.updateValidateButton())
    this.listen(this.urlInput.inputNode, 'keydown', ({ key }) => key === 'Enter' && this.browse())
    this.listen(this.validateButton, 'click', () => this.browse())
    this.listen(this.okButton, 'click', () => this.confirm())
    this.listen(this.attached('cancelButton'), 'click', () => this.emit('cancel', undefined))
    if (this.url) this.urlInput.value = this.url
    this.updateValidateButton()
    this.updateOkButton()
  }

  /** Examples of URLs that can be entered. */
  get _examples(): string[] {
    return [
      'http://myserver/orlune/rest/services',
      'http://myserver/orlune/rest/services/folder',
      'http://myserver/orlune/rest/services/myservice/servicetype',
    ]
  }

  abstract _createServiceBrowser(options: ServiceBrowserOptions): BasicServiceBrowser

  /** Lists what is at a URL. Rejects if it isn't the URL of a service. */
  setUrl(url: string): Promise<void> {
    this.url = url
    if (typeof url !== 'string' || !url) return rejectSilently()
    this.urlInput.value = url
    return this.browse()
  }

  focusInput(): void {
    this.urlInput.focus()
  }

  getSelectedItems(): SelectedItem[] {
    return this.serviceBrowser.getSelectedItems()
  }

  private browse(): Promise<void> {
    this.showError('')
    if (!this.urlInput.reportValidity()) {
      // The current list belongs to the previous URL.
      this.serviceBrowser.reset()
      this.updateOkButton()
      return rejectSilently()
    }
    const listing = this.serviceBrowser.setUrl(this.urlInput.value).finally(() => this.updateOkButton())
    // The page already shows the error.
    listing.catch(() => {})
    this.emit('validate-click', undefined)
    return listing
  }

  private confirm(): void {
    const items = this.getSelectedItems()
    if (items.length) this.emit('ok', items)
  }

  private showExamples(): void {
    const examples = this.attached('examplesNode')
    examples.hidden = !this._examples.length
    for (const textContent of this._examples)
      examples.append(make('div', 'example-url', { textContent, dir: 'ltr' }))
  }

  private showError(message: string): void {
    this.errorNode.textContent = message
    this.errorNode.classList.toggle('visible', !!message)
  }

  private updateValidateButton(): void {
    this.validateButton.classList.toggle('kesto-state-disabled', !this.urlInput.isValid())
  }

  private updateOkButton(): void {
    this.okButton.classList.toggle('kesto-state-disabled', !this.getSelectedItems().length)
  }
}

/** A rejected promise that callers may ignore, because the URL field shows what is wrong. */
function rejectSilently(): Promise<void> {
  const rejected = Promise.reject<void>()
  rejected.catch(() => {})
  return rejected
}
