import make from 'toolkit/make'
import type { TabConfig } from '../IncidentConfig'
import choose from './choose'
import type SettingTexts from './SettingTexts'
import type { Storing } from './storing'

const types = ['closest', 'proximity', 'summary'] as const

interface TabRowOptions {
  /** Titles of layers. */
  layers: string[]
  nls: SettingTexts
  storing: Storing
  /** What is stored of the tab; a new one begins with the first layer. */
  tab?: TabConfig
}

/** What stands in one row of the table of tabs. */
export default class TabRow {
  readonly selectLayers = make('select', 'kesto-input')
  readonly selectTypes = make('select', 'kesto-input')
  readonly labelText = make('input', 'kesto-input')
  /** With the fields that were chosen, by the type and the layer that they are for. */
  #tabs = new Map<string, TabConfig>()
  #key: Storing['key']

  constructor({ layers, nls, storing, tab }: TabRowOptions) {
    this.#key = storing.key
    this.selectLayers.ariaLabel = nls.layerName
    this.selectTypes.ariaLabel = nls.layerType
    this.labelText.ariaLabel = nls.layerLabel
    this.selectLayers.append(...layers.map((title) => new Option(title)))
    this.selectTypes.append(...types.map((type) => new Option(nls[type], type)))
    if (!tab) return
    choose(this.selectLayers, tab.layers)
    choose(this.selectTypes, tab.type)
    this.labelText.value = tab.label ?? ''
    this.#tabs.set(placeOf(tab), tab)
  }

  /** What was chosen for the layer and the type that the row shows. */
  get tabInfo(): TabConfig | undefined {
    return this.#tabs.get(placeOf(this.#shown))
  }

  getTab(): TabConfig {
    const chosen = this.tabInfo?.[this.#key]
    return { ...this.#shown, ...(chosen && { [this.#key]: chosen }) }
  }

  /** The tab whose fields are to be chosen. */
  openTab(): TabConfig {
    if (!this.tabInfo) this.takeFields({})
    return this.tabInfo!
  }

  takeFields(fields: TabConfig[Storing['key']]): void {
    this.#tabs.set(placeOf(this.#shown), { ...this.#shown, [this.#key]: fields })
  }

  get #shown(): TabConfig {
    const { selectLayers, selectTypes, labelText } = this
    return {
      label: labelText.value,
      type: selectTypes.value as TabConfig['type'],
      layers: selectLayers.value,
    }
  }
}

function placeOf({ type, layers = '' }: TabConfig): string {
  return `${type} ${layers}`
}
