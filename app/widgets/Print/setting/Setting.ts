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
  defaultTitle = this.plainText('defaultTitle', 'Orlune WebMap')
  defaultAuthor = this.plainText('defaultAuthor', 'Panelforge for Orlune')
  defaultCopyright = this.plainText('defaultCopyright')
  defaultFormat = this.offered('defaultFormat')
  defaultLayout = this.offered('defaultLayout')
  /** The service that the page showed at first: the configured one, or else the portal's. */
  #first = ''
  /** The defaults of the service itself. */
  #usual: Pick<PrintConfig, 'defaultFormat' | 'defaultLayout'> = {}
  /** Whether the lists show the choices of the service at the current URL. */
  #isDescribed = false

  override postCreate(): void {
    super.postCreate()
    this.serviceURL.inputNode.inputMode = 'url'
    this.serviceURL.inputNode.dir = 'ltr'
    this.serviceURL.on('change', ({ value }) => value && this.onUrlChange(value))
  }

  override setConfig(config: PrintConfig): void {
    this.#first = config.serviceURL ?? ''
    super.setConfig(config)
    if (!this.#first) this.findService()
  }

  /** Without a title in the configuration, sheets get the application's title. */
  protected override onFilled(): void {
    const title = stripHTML(this.appConfig?.title)
    if (!title || this.config.defaultTitle) return
    this.defaultTitle.value = ''
    this.propose(this.defaultTitle, title)
  }

  /** Shows the portal's service, unless the user enters another one first. */
  private findService(): void {
    void this.load(
      () => printServices.offeredBy(this.appConfig.portalUrl),
      (url = '') => {
        if (this.serviceURL.value) return
        this.#first = url
        this.propose(this.serviceURL, url)
      },
      this.attached('foundNode'),
    )
  }

  /** Requests the service's choices, and ignores responses from the previous service. */
  onUrlChange(url: string): void {
    this.stopLoading(this.attached('foundNode'))
    this.#isDescribed = false
    this.showChoices(false)
    if (printServices.isPortalTool(url, this.appConfig.portalUrl)) {
      this.stopLoading(this.attached('offeredNode'))
      this.#isDescribed = true
      return
    }
    void this.load(
      (signal) => printServices.describe(url, signal),
      (description) => this._handlePrintInfo(description),
      this.attached('offeredNode'),
    )
  }

  _handlePrintInfo({ parameters = [] }: PrintServiceDescription): void {
    this.#isDescribed = true
    this.showChoices(true)
    const isFirst = this.serviceURL.value === this.#first
    for (const [name, key] of [
      ['Format', 'defaultFormat'],
      ['Layout_Template', 'defaultLayout'],
    ] as const) {
      const parameter = parameters.find((each) => each.name === name)
      if (!parameter) continue
      const { choiceList, defaultValue } = parameter
      this.#usual[key] = defaultValue
      this[key].entries = (choiceList ?? []).map((value) => ({ value, label: value }))
      this[key].setValue((isFirst && this.config[key]) || defaultValue)
    }
  }

  private showChoices(isShown: boolean): void {
    this.attached('formatRow').hidden = this.attached('layoutRow').hidden = !isShown
    for (const list of [this.defaultFormat, this.defaultLayout]) {
      list.setValue(null)
      list.entries = []
    }
  }

  private plainText(key: 'defaultTitle' | 'defaultAuthor' | 'defaultCopyright', value = '') {
    const box = this.textBox(key, key, { value })
    box.on('change', ({ value }) => {
      if (value !== stripHTML(value)) box.value = stripHTML(value)
    })
    // A text that was emptied stays empty.
    return this.bound(key, box, { show: (text?: string) => text && stripHTML(text), store: stripHTML })
  }

  /** Binds a list of the service's choices. The stored value stays until the service has responded. */
  private offered(key: 'defaultFormat' | 'defaultLayout'): FilteringSelect<string> {
    const list = this.own(
      new FilteringSelect<string>(
        { label: this.nls[key], keepsUnlisted: true, takesAny: true },
        this.attached(key),
      ),
    )
    const store = () => {
      const isOther = this.serviceURL.value !== this.#first
      const value = list.getValue() ?? ''
      const isLeft = !this.config[key] && value === this.#usual[key]
      return isLeft || !(this.#isDescribed || isOther) ? undefined : value
    }
    this.bound(key, { value: '' }, { store })
    return list
  }
}
