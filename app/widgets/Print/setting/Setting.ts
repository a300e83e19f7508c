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
  /** The service that the page was filled with: the configured one, else the portal's. */
  #first = ''
  /** What the service itself takes where nothing is chosen. */
  #usual: Pick<PrintConfig, 'defaultFormat' | 'defaultLayout'> = {}
  /** Whether the lists show what the service at the address has. */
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

  /** Without a title of its own, a sheet has the application's. */
  protected override onFilled(): void {
    const title = stripHTML(this.appConfig?.title)
    if (!title || this.config.defaultTitle) return
    this.defaultTitle.value = ''
    this.propose(this.defaultTitle, title)
  }

  /** The portal's, unless somebody writes another one first. */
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

  /** Asks the service what it has. Where another one was asked, its answer counts no more. */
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
    // What was emptied stays empty.
    return this.bound(key, box, { show: (text?: string) => text && stripHTML(text), store: stripHTML })
  }

  /** What is stored stays as long as the service that it was chosen from hasn't told what it has. */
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
