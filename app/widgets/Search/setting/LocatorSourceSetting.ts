import worldGeocoder from 'corvane/tasks/worldGeocoder'
import type Popup from 'kesto/controls/Popup'
import { stripHTML } from 'toolkit/html'
import type { LocatorSource } from '../SearchConfig'
import utils, { type GeocoderDescription } from '../utils'
import openLocatorDialog from './openLocatorDialog'
import SourceSetting, { createFormTemplate, row } from './SourceSetting'

const countryContent = `
  <div class="with-help">
    <div data-attach-point="countryCode"></div>
    <a target="_blank" rel="noopener noreferrer" data-attach-point="coverageNode">?</a>
  </div>
  <small>\${nls.countryCodeHint}</small>`

/** Edits a geocoding service as a source. */
export default class LocatorSourceSetting extends SourceSetting<LocatorSource> {
  static override baseClass = 'kesto-widget-search-locator-source-setting'
  static override templateString = createFormTemplate({
    url: 'locatorUrl',
    name: 'locatorName',
    tips: 'locatorTips',
    rows: row('countryCode', countryContent, 'hidden data-attach-point="countryCodeRow"'),
  })

  countryCode = this.textBox('countryCode', 'countryCode', {
    placeholder: `${this.nls.countryCodeEg}USA,CHN`,
    trim: true,
  })
  #singleLineFieldName = ''

  protected override get urlLabel(): string {
    return this.nls.locatorUrl
  }

  protected override get extraBoxes() {
    return [this.countryCode]
  }

  protected override fillForm({ url, countryCode, singleLineFieldName = '' }: LocatorSource): void {
    this.countryCode.value = stripHTML(countryCode)
    this.#singleLineFieldName = singleLineFieldName
    this.attached('countryCodeRow').hidden = !worldGeocoder.matchesUrl(url)
    this.attached<HTMLAnchorElement>('coverageNode').href = url
  }

  protected override loadDescription(url: string, signal: AbortSignal): Promise<GeocoderDescription> {
    return utils.describeGeocoder(url, signal)
  }

  protected override applyDescription({
    singleLineAddressField,
    capabilities = '',
  }: GeocoderDescription): void {
    this.#singleLineFieldName ||= singleLineAddressField?.name ?? ''
    this.showSuggestible(capabilities.includes('Suggest'))
  }

  /** Replaces the service, but keeps the other settings. */
  protected override openServiceDialog(): Popup {
    return openLocatorDialog(this.nls, this.config.url, ({ url, singleLineFieldName }, description) => {
      this.descriptions.set(url, description)
      const { name, countryCode, ...source } = this.getConfig()
      this.setConfig({
        ...source,
        url,
        singleLineFieldName,
        name: name || utils.getGeocoderName(url),
        countryCode: worldGeocoder.matchesUrl(url) ? '' : countryCode,
      })
    })
  }

  override getConfig(): LocatorSource {
    const { url, name, placeholder, ...rest } = this.commonSettings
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
