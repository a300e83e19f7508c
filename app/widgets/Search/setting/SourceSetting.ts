import BaseWidgetSetting from 'kesto/BaseWidgetSetting'
import type Popup from 'kesto/controls/Popup'
import { stripHTML } from 'toolkit/html'
import type NumberBox from 'toolkit/NumberBox'
import { type ConfiguredSource, defaults } from '../SearchConfig'
import type texts from './nls/strings.json'

/** Descriptions of services by URL, so that each one is requested only once. */
export type Descriptions = Map<string, object>

interface Parts {
  /** Names of texts in the settings page's bundle. */
  url: string
  name: string
  tips: string
  /** HTML for additional rows and check boxes of this type of source. */
  rows?: string
  boxes?: string
}

/** A row of the form, with a label above its content. */
export const row = (text: string, content: string, attributes = '') =>
  `<div class="field" ${attributes}><span>\${nls.${text}}</span>${content}</div>`

const attachPoint = (name: string) => `<div data-attach-point="${name}"></div>`

/** The form that all types of sources share, with the additional rows of one type. */
export function createFormTemplate({ url, name, tips, rows = '', boxes = '' }: Parts): string {
  const setButton = `<button type="button" class="kesto-btn" data-attach-point="setNode">\${nls.set}</button>`
  return `
    <div class="kesto-setting-rows">
      ${row(url, `<div class="address">${attachPoint('url')}${setButton}</div>${attachPoint('messageNode')}`)}
      ${row(name, attachPoint('sourceName'))}
      ${row('placeholder', attachPoint('placeholder'))}
      ${rows}
      <p class="source-tips" title="\${nls.${tips}}" hidden data-attach-point="tipsNode">\${nls.${tips}}</p>
      <div class="numbers">
        ${row('maxSuggestions', attachPoint('maxSuggestions'), 'data-attach-point="maxSuggestionsRow"')}
        ${row('maxResults', attachPoint('maxResults'))}
        ${row('zoomScale', `<div class="scale"><span>1:</span>${attachPoint('zoomScale')}</div>`, 'data-attach-point="zoomScaleRow"')}
      </div>
      ${boxes}
      ${attachPoint('searchInCurrentMapExtent')}
    </div>`
}

/** Edits one search source. Its URL is set in a dialog. The other settings depend on the service's description. */
export default abstract class SourceSetting<Source extends ConfiguredSource> extends BaseWidgetSetting<
  typeof texts
> {
  declare config: Source
  descriptions: Descriptions = new Map()
  sourceName = this.textBox('sourceName', 'name', {
    required: true,
    trim: true,
    invalidMessage: this.nls.needName,
  })
  placeholder = this.textBox('placeholder', 'placeholder', { trim: true })
  maxSuggestions = this.countBox('maxSuggestions')
  maxResults = this.countBox('maxResults')
  zoomScale = this.numberBox('zoomScale', 'zoomScale', {
    min: 1,
    value: defaults.zoomScale,
    invalidMessage: this.nls.needNumber,
  })
  searchInCurrentMapExtent = this.checkBox('searchInCurrentMapExtent')
  #url = this.textBox('url', '', { disabled: true })

  override postCreate(): void {
    super.postCreate()
    Object.assign(this.#url.inputNode, { ariaLabel: this.urlLabel, dir: 'ltr' })
    this.listen(this.attached('setNode'), 'click', () => this.own(this.openServiceDialog()))
    this.own(this.sourceName.on('change', ({ value }) => value && this.emit('rename', stripHTML(value))))
  }

  protected abstract get urlLabel(): string
  /** Opens the dialog for selecting another service. */
  protected abstract openServiceDialog(): Popup
  protected abstract loadDescription(url: string, signal: AbortSignal): Promise<object>
  /** Shows what depends on the service's description. */
  protected abstract applyDescription(description: object): void
  /** Controls that are disabled until the service's description has loaded. */
  protected abstract get extraBoxes(): { disabled: boolean }[]
  protected abstract fillForm(source: Source): void

  override setConfig(source: Source): void {
    this.config = source
    const { url, name, placeholder, zoomScale, maxSuggestions, maxResults } = source
    this.#url.value = this.#url.inputNode.title = url
    this.sourceName.value = stripHTML(name)
    this.placeholder.value = stripHTML(placeholder)
    this.zoomScale.setValue(zoomScale || defaults.zoomScale)
    this.maxSuggestions.setValue(maxSuggestions || defaults.maxSuggestions)
    this.maxResults.setValue(maxResults || defaults.maxResults)
    this.searchInCurrentMapExtent.setValue(!!source.searchInCurrentMapExtent)
    this.fillForm(source)
    this.setEnabled(false)
    void this.load(
      (signal) => this.getDescription(url, signal),
      (description) => {
        this.setEnabled(true)
        this.applyDescription(description)
      },
      this.attached('messageNode'),
    )
  }

  protected get commonSettings() {
    return {
      url: this.config.url,
      name: stripHTML(this.sourceName.value),
      placeholder: stripHTML(this.placeholder.value),
      zoomScale: numberOf(this.zoomScale) || defaults.zoomScale,
      maxSuggestions: numberOf(this.maxSuggestions) || defaults.maxSuggestions,
      maxResults: numberOf(this.maxResults) || defaults.maxResults,
      searchInCurrentMapExtent: this.searchInCurrentMapExtent.getValue(),
    }
  }

  abstract override getConfig(): Source

  /** If the service doesn't respond, its settings can't be edited, so they always count as valid. */
  isValidConfig(): boolean {
    return this.sourceName.disabled || this.sourceName.isValid()
  }

  showValidationTip(): void {
    this.sourceName.reportValidity()
    this.sourceName.focus()
  }

  protected showSuggestible(isSuggestible: boolean): void {
    this.attached('tipsNode').hidden = isSuggestible
    this.attached('maxSuggestionsRow').hidden = !isSuggestible
  }

  private setEnabled(isEnabled: boolean): void {
    const { sourceName, placeholder, maxSuggestions, maxResults, zoomScale } = this
    for (const box of [sourceName, placeholder, maxSuggestions, maxResults, zoomScale, ...this.extraBoxes])
      box.disabled = !isEnabled
  }

  private async getDescription(url: string, signal: AbortSignal): Promise<object> {
    const cached = this.descriptions.get(url)
    if (cached) return cached
    try {
      const description = await this.loadDescription(url, signal)
      this.descriptions.set(url, description)
      return description
    } catch (cause) {
      throw new Error(
        this.nls.invalidUrlTip.replace('${URL}', () => url),
        { cause },
      )
    }
  }

  private countBox(name: 'maxSuggestions' | 'maxResults'): NumberBox {
    return this.numberBox(name, name, {
      min: 1,
      step: 1,
      value: defaults[name],
      invalidMessage: this.nls.needNumber,
    })
  }
}

function numberOf(box: NumberBox): number | undefined {
  return box.isValid() ? box.getValue() : undefined
}
