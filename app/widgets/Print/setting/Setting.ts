import FilteringSelect from 'kesto/controls/FilteringSelect'
import SettingForm from 'kesto/SettingForm'
import { stripHTML } from 'toolkit/html'
import type { PrintConfig } from '../PrintConfig'
import printServices, { type PrintServiceDescription } from '../printServices'
import type texts from './nls/strings.json'

export default class Setting extends SettingForm<PrintConfig, typeof texts> {
  static override baseClass = 'kesto-widget-print-setting'

  serviceURL = this.bound(
    'serviceURL',
    this.textBox('serviceURL', 'serviceURL', { required: true, invalidMessage: this.nls.warning }),
  )
  defaultTitle = this.plainTextBox('defaultTitle', 'Orlune WebMap')
  defaultAuthor = this.plainTextBox('defaultAuthor', 'Panelforge for Orlune')
  defaultCopyright = this.plainTextBox('defaultCopyright')
  defaultFormat = this.bindChoices('defaultFormat')
  defaultLayout = this.bindChoices('defaultLayout')
  /** The service that the page showed at first: the configured one, or else the portal's. */
  #initialUrl = ''
  #serviceDefaults: Pick<PrintConfig, 'defaultFormat' | 'defaultLayout'> = {}
  /** Whether the lists show the choices of the service at the current URL. */
  #isDescribed = false

  override postCreate(): void {
    super.postCreate()
    this.serviceURL.inputNode.inputMode = 'url'
    this.serviceURL.inputNode.dir = 'ltr'
    this.serviceURL.on('change', ({ value }) => value && this.onUrlChange(value))
  }

  override setConfig(config: PrintConfig): void {
    this.#initialUrl = config.serviceURL ?? ''
    super.setConfig(config)
    if (!this.#initialUrl) this.findService()
  }

  /** Without a title in the configuration, sheets get the application's title. */
  protected override onFilled(): void {
    const title = stripHTML(this.appConfig?.title)
    if (!title || this.config.defaultTitle) return
    this.defaultTitle.value = ''
    this.fillInDefault(this.defaultTitle, title)
  }

  /** Shows the portal's service, unless the user enters another one first. */
  private findService(): void {
    void this.load(
      () => printServices.findPortalService(this.appConfig.portalUrl),
      (url = '') => {
        if (this.serviceURL.value) return
        this.#initialUrl = url
        this.fillInDefault(this.serviceURL, url)
      },
      this.attached('serviceStatusNode'),
    )
  }

  /** Requests the service's choices, and ignores responses from the previous service. */
  onUrlChange(url: string): void {
    this.stopLoading(this.attached('serviceStatusNode'))
    this.#isDescribed = false
    this.showChoices(false)
    if (printServices.isPortalTool(url, this.appConfig.portalUrl)) {
      this.stopLoading(this.attached('choicesStatusNode'))
      this.#isDescribed = true
      return
    }
    void this.load(
      (signal) => printServices.describe(url, signal),
      (description) => this._handlePrintInfo(description),
      this.attached('choicesStatusNode'),
    )
  }

  _handlePrintInfo({ parameters = [] }: PrintServiceDescription): void {
    this.#isDescribed = true
    this.showChoices(true)
    const isInitial = this.serviceURL.value === this.#initialUrl
    for (const [name, key] of [
      ['Format', 'defaultFormat'],
      ['Layout_Template', 'defaultLayout'],
    ] as const) {
      const parameter = parameters.find((entry) => entry.name === name)
      if (!parameter) continue
      const { choiceList, defaultValue } = parameter
      this.#serviceDefaults[key] = defaultValue
      this[key].entries = (choiceList ?? []).map((value) => ({ value, label: value }))
      this[key].setValue((isInitial && this.config[key]) || defaultValue)
    }
  }

  private showChoices(isShown: boolean): void {
    this.attached('formatRow').hidden = this.attached('layoutRow').hidden = !isShown
    for (const list of [this.defaultFormat, this.defaultLayout]) {
      list.setValue(null)
      list.entries = []
    }
  }

  private plainTextBox(key: 'defaultTitle' | 'defaultAuthor' | 'defaultCopyright', value = '') {
    const box = this.textBox(key, key, { value })
    box.on('change', ({ value }) => {
      if (value !== stripHTML(value)) box.value = stripHTML(value)
    })
    // A text that was emptied stays empty.
    return this.bound(key, box, { show: (text?: string) => text && stripHTML(text), store: stripHTML })
  }

  /** Binds a list of the service's choices. The stored value stays until the service has responded. */
  private bindChoices(key: 'defaultFormat' | 'defaultLayout'): FilteringSelect<string> {
    const list = this.own(
      new FilteringSelect<string>(
        { label: this.nls[key], keepsUnlisted: true, acceptsAnyText: true },
        this.attached(key),
      ),
    )
    const store = () => {
      const hasNewUrl = this.serviceURL.value !== this.#initialUrl
      const value = list.getValue() ?? ''
      const isUnchanged = !this.config[key] && value === this.#serviceDefaults[key]
      return isUnchanged || !(this.#isDescribed || hasNewUrl) ? undefined : value
    }
    this.bound(key, { value: '' }, { store })
    return list
  }
}
