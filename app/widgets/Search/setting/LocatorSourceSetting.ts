import worldGeocoder from 'corvane/tasks/worldGeocoder'
import type Popup from 'kesto/controls/Popup'
import { stripHTML } from 'toolkit/html'
import type { LocatorSource } from '../SearchConfig'
import utils, { type GeocoderDescription } from '../utils'
import openLocatorDialog from './openLocatorDialog'
import SourceSetting, { formOf, row } from './SourceSetting'

const country = `
  <div class="with-help">
    <div data-attach-point="countryCode"></div>
    <a target="_blank" rel="noopener noreferrer" data-attach-point="coverageNode">?</a>
  </div>
  <small>\${nls.countryCodeHint}</small>`

/** Edits a geocoding service as a source. */
export default class LocatorSourceSetting extends SourceSetting<LocatorSource> {
  static override baseClass = 'kesto-widget-search-locator-source-setting'
  static override templateString = formOf({
    url: 'locatorUrl',
    name: 'locatorName',
    tips: 'locatorTips',
    rows: row('countryCode', country, 'hidden data-attach-point="countryCodeRow"'),
  })

  countryCode = this.textBox('countryCode', 'countryCode', {
    placeholder: `${this.nls.countryCodeEg}USA,CHN`,
    trim: true,
  })
  #singleLineFieldName = ''

  protected override get urlLabel(): string {
    return this.nls.locatorUrl
  }

  protected override get ownBoxes() {
    return [this.countryCode]
  }

  protected override fill({ url, countryCode, singleLineFieldName = '' }: LocatorSource): void {
    this.countryCode.value = stripHTML(countryCode)
    this.#singleLineFieldName = singleLineFieldName
    this.attached('countryCodeRow').hidden = !worldGeocoder.isAt(url)
    this.attached<HTMLAnchorElement>('coverageNode').href = url
  }

  protected override ask(url: string, signal: AbortSignal): Promise<GeocoderDescription> {
    return utils.describeGeocoder(url, signal)
  }

  protected override follow({ singleLineAddressField, capabilities = '' }: GeocoderDescription): void {
    this.#singleLineFieldName ||= singleLineAddressField?.name ?? ''
    this.showSuggestible(capabilities.includes('Suggest'))
  }

  /** Replaces the service, but keeps the other settings. */
  protected override choose(): Popup {
    return openLocatorDialog(this.nls, this.config.url, ({ url, singleLineFieldName }, description) => {
      this.descriptions.set(url, description)
      const { name, countryCode, ...source } = this.getConfig()
      this.setConfig({
        ...source,
        url,
        singleLineFieldName,
        name: name || utils.getGeocoderName(url),
        countryCode: worldGeocoder.isAt(url) ? '' : countryCode,
      })
    })
  }

  override getConfig(): LocatorSource {
    const { url, name, placeholder, ...rest } = this.common
    return {
      url,
      name,
      singleLineFieldName: this.#singleLineFieldName,
      placeholder,
      countryCode: stripHTML(this.countryCode.value),
      ...rest,
      type: 'locator',
    }
  }
}
