import { namesOf } from 'kesto/findLayersOnMap'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import { missingLayerOption } from 'kesto/showMissingLayers'
import make from 'toolkit/make'
import findLayers, { isTextOf } from '../findLayers'
import type { TabConfig } from '../IncidentConfig'
import choose from './choose'
import type SettingTexts from './SettingTexts'
import type { Storing } from './storing'

const types = ['closest', 'proximity', 'summary'] as const

interface TabRowOptions {
  /** From bottom to top. */
  layers: LayerInfo[]
  nls: SettingTexts
  storing: Storing
  /** The stored tab. A new one starts with the first layer. */
  tab?: TabConfig
}

/** The controls in one row of the table of tabs. */
export default class TabRow {
  readonly selectLayers = make('select', 'kesto-input')
  readonly selectTypes = make('select', 'kesto-input')
  readonly labelText = make('input', 'kesto-input')
  /** What to store for the layers of each option. */
  #chosen = new Map<HTMLOptionElement, Pick<TabConfig, 'layers' | 'layerNames'>>()
  /** The tabs with their selected fields, by type and layer. */
  #tabs = new Map<string, TabConfig>()
  #key: Storing['key']

  constructor({ layers, nls, storing, tab }: TabRowOptions) {
    this.#key = storing.key
    this.selectLayers.ariaLabel = nls.layerName
    this.selectTypes.ariaLabel = nls.layerType
    this.labelText.ariaLabel = nls.layerLabel
    for (const info of layers) {
      const option = new Option(info.title)
      this.selectLayers.append(option)
      this.#chosen.set(option, { layers: info.title, layerNames: [namesOf(info)] })
    }
    this.selectTypes.append(...types.map((type) => new Option(nls[type], type)))
    if (!tab) return
    this.chooseStored(tab, layers)
    choose(this.selectTypes, tab.type)
    this.labelText.value = tab.label ?? ''
    this.#tabs.set(this.#place, tab)
  }

  private chooseStored(tab: TabConfig, infos: LayerInfo[]): void {
    const { layers: found, names, gone, isReplaced } = findLayers(infos.toReversed(), tab)
    const titles = [...new Set(names.map(({ title }) => title))]
    // Layers that are known only by their titles stay as they were stored. If another layer with the same title was
    // found, no names are stored, so that the widget still warns about it.
    const isKnown = !isReplaced && names.some(({ id }) => id)
    const isAsStored = titles.length !== 1 && (!isKnown || isTextOf(names, tab.layers))
    const layers = isAsStored ? (tab.layers ?? '') : titles.join(', ')
    const single = titles.length === 1 && found[0] && this.selectLayers.options[infos.indexOf(found[0])]
    const option = single || (gone.length ? missingLayerOption(layers, layers) : new Option(layers))
    if (!single) this.selectLayers.prepend(option)
    option.selected = true
    this.#chosen.set(option, { layers, ...(isKnown && { layerNames: names }) })
  }

  /** What was selected for the row's current layer and type. */
  get tabInfo(): TabConfig | undefined {
    return this.#tabs.get(this.#place)
  }

  getTab(): TabConfig {
    const chosen = this.tabInfo?.[this.#key]
    return { ...this.#shown, ...(chosen && { [this.#key]: chosen }) }
  }

  /** Returns the tab, so that the author can select its fields. */
  openTab(): TabConfig {
    if (!this.tabInfo) this.takeFields({})
    return this.getTab()
  }

  takeFields(fields: TabConfig[Storing['key']]): void {
    this.#tabs.set(this.#place, { ...this.#shown, [this.#key]: fields })
  }

  get #shown(): TabConfig {
    const { selectLayers, selectTypes, labelText } = this
    return {
      label: labelText.value,
      type: selectTypes.value as TabConfig['type'],
      ...this.#chosen.get(selectLayers.selectedOptions[0]!),
    }
  }

  get #place(): string {
    return `${this.selectTypes.value} ${this.selectLayers.selectedIndex}`
  }
}
