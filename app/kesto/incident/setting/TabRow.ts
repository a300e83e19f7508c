import { namesOf } from 'kesto/findLayersOnMap'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import { missingLayerOption } from 'kesto/showMissingLayers'
import make from 'toolkit/make'
import findLayers, { hasSameTitles } from '../findLayers'
import type { TabConfig } from '../IncidentConfig'
import type SettingTexts from './SettingTexts'
import selectOption from './selectOption'
import type { TabFormat } from './tabFormats'

const types = ['closest', 'proximity', 'summary'] as const

interface TabRowOptions {
  /** From bottom to top. */
  layers: LayerInfo[]
  nls: SettingTexts
  tabFormat: TabFormat
  /** The stored tab. A new one starts with the first layer. */
  tab?: TabConfig
}

/** The controls in one row of the table of tabs. */
export default class TabRow {
  readonly selectLayers = make('select', 'kesto-input')
  readonly selectTypes = make('select', 'kesto-input')
  readonly labelText = make('input', 'kesto-input')
  /** What to store for the layers of each option. */
  #layersByOption = new Map<HTMLOptionElement, Pick<TabConfig, 'layers' | 'layerNames'>>()
  /** The tabs with their selected fields, by type and layer. */
  #tabs = new Map<string, TabConfig>()
  #key: TabFormat['key']

  constructor({ layers, nls, tabFormat, tab }: TabRowOptions) {
    this.#key = tabFormat.key
    this.selectLayers.ariaLabel = nls.layerName
    this.selectTypes.ariaLabel = nls.layerType
    this.labelText.ariaLabel = nls.layerLabel
    for (const info of layers) {
      const option = new Option(info.title)
      this.selectLayers.append(option)
      this.#layersByOption.set(option, { layers: info.title, layerNames: [namesOf(info)] })
    }
    this.selectTypes.append(...types.map((type) => new Option(nls[type], type)))
    if (!tab) return
    this.selectStored(tab, layers)
    selectOption(this.selectTypes, tab.type)
    this.labelText.value = tab.label ?? ''
    this.#tabs.set(this.#tabKey, tab)
  }

  private selectStored(tab: TabConfig, infos: LayerInfo[]): void {
    const { layers: found, names, removed, isReplaced } = findLayers(infos.toReversed(), tab)
    const titles = [...new Set(names.map(({ title }) => title))]
    // Layers that are known only by their titles stay as they were stored. If another layer with the same title was
    // found, no names are stored, so that the widget still warns about it.
    const hasIds = !isReplaced && names.some(({ id }) => id)
    const isAsStored = titles.length !== 1 && (!hasIds || hasSameTitles(names, tab.layers))
    const layers = isAsStored ? (tab.layers ?? '') : titles.join(', ')
    const listedOption = titles.length === 1 && found[0] && this.selectLayers.options[infos.indexOf(found[0])]
    const option = listedOption || (removed.length ? missingLayerOption(layers, layers) : new Option(layers))
    if (!listedOption) this.selectLayers.prepend(option)
    option.selected = true
    this.#layersByOption.set(option, { layers, ...(hasIds && { layerNames: names }) })
  }

  /** What was selected for the row's current layer and type. */
  get tabInfo(): TabConfig | undefined {
    return this.#tabs.get(this.#tabKey)
  }

  getTab(): TabConfig {
    const fields = this.tabInfo?.[this.#key]
    return { ...this.#inputValues, ...(fields && { [this.#key]: fields }) }
  }

  /** Returns the tab, so that the author can select its fields. */
  openTab(): TabConfig {
    if (!this.tabInfo) this.setFields({})
    return this.getTab()
  }

  setFields(fields: TabConfig[TabFormat['key']]): void {
    this.#tabs.set(this.#tabKey, { ...this.#inputValues, [this.#key]: fields })
  }

  get #inputValues(): TabConfig {
    const { selectLayers, selectTypes, labelText } = this
    return {
      label: labelText.value,
      type: selectTypes.value as TabConfig['type'],
      ...this.#layersByOption.get(selectLayers.selectedOptions[0]!),
    }
  }

  get #tabKey(): string {
    return `${this.selectTypes.value} ${this.selectLayers.selectedIndex}`
  }
}
