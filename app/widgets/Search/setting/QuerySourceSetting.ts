import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import request from 'corvane/request'
import type Popup from 'kesto/controls/Popup'
import make from 'toolkit/make'
import type { LayerSource } from '../SearchConfig'
import openLayerDialog from './openLayerDialog'
import openSearchFieldsDialog from './openSearchFieldsDialog'
import SourceSetting, { createFormTemplate, row } from './SourceSetting'

export interface Field {
  name: string
  alias?: string
}

interface LayerDescription {
  fields?: Field[]
  displayField?: string
  geometryType?: string
  advancedQueryCapabilities?: { supportsPagination?: boolean }
}

const searchFieldsContent = `
  <div class="address">
    <div data-attach-point="searchFields"></div>
    <button type="button" class="kesto-btn kesto-btn-vacation search-fields-selector" aria-label="\${nls.setSearchFields}" data-attach-point="fieldsSelectorNode">\${nls.set}</button>
  </div>`

/** Edits a layer whose records are searched. */
export default class QuerySourceSetting extends SourceSetting<LayerSource> {
  static override baseClass = 'kesto-widget-search-query-source-setting'
  static override templateString = createFormTemplate({
    url: 'layerSource',
    name: 'name',
    tips: 'searchLayerTips',
    rows:
      row('searchFields', searchFieldsContent) +
      row(
        'displayField',
        '<select class="kesto-input" aria-label="${nls.displayField}" data-attach-point="displayField"></select>',
      ),
    boxes: '<div data-attach-point="exactMatch"></div>',
  })

  exactMatch = this.checkBox('exactMatch')
  displayField = this.attached<HTMLSelectElement>('displayField')
  searchFields = this.textBox('searchFields', 'searchFields', { disabled: true })
  #selector = this.attached<HTMLButtonElement>('fieldsSelectorNode')
  #searchedFields: string[] = []
  #fields: Field[] = []

  override postCreate(): void {
    super.postCreate()
    this.listen(this.#selector, 'click', () => {
      const onSelect = (names: string[]) => this.setSearchedFields(names)
      this.own(openSearchFieldsDialog(this.nls, this.#fields, this.#searchedFields, onSelect))
    })
  }

  protected override get urlLabel(): string {
    return this.nls.layerSource
  }

  protected override get extraBoxes() {
    return [this.displayField, this.#selector]
  }

  protected override fillForm({ searchFields = [], displayField = '', exactMatch }: LayerSource): void {
    this.#fields = []
    this.setSearchedFields(searchFields)
    this.fillDisplayField(displayField ? [{ name: displayField }] : [], displayField)
    this.exactMatch.setValue(!!exactMatch)
  }

  protected override loadDescription(url: string, signal: AbortSignal): Promise<LayerDescription> {
    return request<LayerDescription>({
      url,
      content: { f: 'json' },
      handleAs: 'json',
      callbackParamName: 'callback',
      signal,
    })
  }

  protected override applyDescription(description: LayerDescription): void {
    const { fields = [], geometryType, advancedQueryCapabilities } = description
    this.#fields = fields
    const exists = (name: string) => !fields.length || fields.some((field) => field.name === name)
    const { displayField } = this.config
    const current = withLayerFieldNames({ searchFields: this.#searchedFields, displayField }, fields)
    this.setSearchedFields(current.searchFields.filter(exists))
    if (fields.length) this.fillDisplayField(fields, current.displayField || description.displayField)
    this.showSuggestible(!!advancedQueryCapabilities?.supportsPagination)
    this.attached('zoomScaleRow').hidden = geometryType !== 'corvaneGeometryPoint'
  }

  /** Selecting another layer resets all settings. */
  protected override openServiceDialog(): Popup {
    return openLayerDialog(this, (source, description) => {
      this.descriptions.set(source.url, description)
      this.setConfig(source)
    })
  }

  override getConfig(): LayerSource {
    const { url, name, placeholder, searchInCurrentMapExtent, ...numbers } = this.commonSettings
    return {
      layerId: this.config.layerId,
      url,
      name,
      placeholder,
      searchFields: this.#searchedFields,
      displayField: this.displayField.value,
      exactMatch: this.exactMatch.getValue(),
      searchInCurrentMapExtent,
      ...numbers,
      type: 'query',
    }
  }

  private setSearchedFields(names: string[]): void {
    this.#searchedFields = names
    const aliasOf = (name: string) => this.#fields.find((field) => field.name === name)?.alias || name
    this.searchFields.value = names.map(aliasOf).join(',')
  }

  private fillDisplayField(fields: Field[], selected: string | undefined): void {
    const options = fields.map(({ name, alias }) =>
      make('option', '', { value: name, textContent: alias || name }),
    )
    this.displayField.replaceChildren(...options)
    if (fields.some(({ name }) => name === selected)) this.displayField.value = selected!
  }
}
