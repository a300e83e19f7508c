import type Popup from 'kesto/controls/Popup'
import SimpleTable from 'kesto/controls/SimpleTable'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import SettingForm from 'kesto/SettingForm'
import showFailure from 'kesto/utils/showFailure'
import { stripHTML } from 'toolkit/html'
import { type ConfiguredSource, defaults, type SearchConfig } from '../SearchConfig'
import utils from '../utils'
import LocatorSourceSetting from './LocatorSourceSetting'
import type texts from './nls/strings.json'
import openLayerDialog from './openLayerDialog'
import openLocatorDialog from './openLocatorDialog'
import QuerySourceSetting from './QuerySourceSetting'
import type { Descriptions } from './SourceSetting'

type Row = HTMLTableRowElement
type Panel = LocatorSourceSetting | QuerySourceSetting

/** The list of sources in the order in which they are searched, next to the settings of the selected one. */
export default class Setting extends SettingForm<SearchConfig, typeof texts> {
  static override baseClass = 'kesto-widget-search-setting'

  protected override needsMap = true
  #descriptions: Descriptions = new Map()
  #panel: Panel | null = null
  /** The entry that the panel edits. */
  #row: Row | null = null
  sourceList = this.own(
    new SimpleTable<ConfiguredSource>(
      {
        autoHeight: false,
        fields: [
          { name: 'name', title: this.nls.name, type: 'text' },
          { name: 'actions', title: '', type: 'actions', width: 100, actions: ['up', 'down', 'delete'] },
        ],
        toRow: ({ name = '' }) => ({ name }),
      },
      this.attached('sourceList'),
    ),
  )
  allPlaceholder = this.bound('allPlaceholder', this.attached<HTMLInputElement>('allPlaceholder'), {
    show: stripHTML,
    store: stripHTML,
  })
  showInfoWindowOnSelect = this.bound(
    'showInfoWindowOnSelect',
    this.checkBox('showInfoWindowOnSelect', 'showInfoWindowOnSelect', { checked: true }),
    { show: (isShown) => isShown === undefined || !!isShown },
  )
  sources = this.bound('sources', {
    getValue: () => this.allSources,
    setValue: (sources: ConfiguredSource[]) => this.showSources(sources, 0),
  })

  override postCreate(): void {
    super.postCreate()
    this.sourceList.on('row-select', (row) => this.select(row))
    this.sourceList.on('row-delete', (row) => row === this.#row && this.closePanel())
    this.listen(this.attached('addNode'), 'click', ({ target }) => {
      const type = (target as Element).closest('button')?.dataset['type']
      if (type && this.validatePanel()) this.own(type === 'locator' ? this.addLocator() : this.addLayer())
    })
  }

  /** Removes `upgradeFromGeocoder`, because the web map's search layers are in the list by now. */
  override getConfig(): SearchConfig | false {
    const config = super.getConfig()
    if (!config || !this.isFilled) return config
    const { upgradeFromGeocoder: _, ...rest } = config
    return rest
  }

  protected override complete(config: SearchConfig): () => Promise<SearchConfig> {
    const { map, appConfig } = this
    const notice = this.attached('noticeNode')
    showFailure(notice)
    return async () => {
      const layerInfosObj = await LayerInfos.getInstance(map, map.itemInfo)
      const onPortalFailure = () => showFailure(notice, this.nls.portalFailed, () => this.setConfig(config))
      return utils.getConfigInfo(config, { map, layerInfosObj, appConfig, onPortalFailure })
    }
  }

  private get allSources(): ConfiguredSource[] {
    this.storeSource()
    return this.sourceList.getValue()
  }

  /** Lists sources, and opens one of them. */
  private showSources(sources: ConfiguredSource[], openIndex: number): void {
    this.closePanel()
    this.sourceList.setValue(sources.filter(Boolean))
    const row = this.sourceList.getRows().at(openIndex)
    if (row) this.sourceList.selectRow(row)
  }

  private addLocator(): Popup {
    return openLocatorDialog(this.nls, '', ({ url, name, singleLineFieldName }, description) => {
      this.#descriptions.set(url, description)
      const settings = { placeholder: '', countryCode: '', searchInCurrentMapExtent: false }
      const source = { url, name, singleLineFieldName, ...settings, ...defaults, type: 'locator' as const }
      this.showSources([...this.allSources, source], -1)
    })
  }

  private addLayer(): Popup {
    return openLayerDialog(this, (source, description) => {
      this.#descriptions.set(source.url, description)
      this.showSources([source, ...this.allSources], 0)
    })
  }

  // The open source

  private select(row: Row): void {
    if (row === this.#row) return
    if (!this.validatePanel()) {
      this.sourceList.selectRow(this.#row!)
      return
    }
    this.storeSource()
    this.closePanel()
    const source = this.sourceList.entryOf(row)
    const Class = source && panels[source.type]
    if (!Class) return
    const { nls, map, appConfig } = this
    const panel = new Class({ nls, map, appConfig })
    panel.descriptions = this.#descriptions
    panel.postCreate()
    panel.placeAt(this.attached('sourceSettingNode')).startup()
    panel.setConfig(source as never)
    panel.on('rename', (name) => this.sourceList.editRow(row, { name }))
    this.#panel = panel
    this.#row = row
  }

  private validatePanel(): boolean {
    const isValid = !this.#panel || this.#panel.isValidConfig()
    if (!isValid) this.#panel!.showValidationTip()
    return isValid
  }

  /** Stores the edited source in the list. */
  private storeSource(): void {
    if (this.#panel && this.#row) this.sourceList.putEntry(this.#panel.getConfig(), this.#row)
  }

  private closePanel(): void {
    this.#panel?.destroy()
    this.#panel = this.#row = null
  }

  override destroy(): void {
    this.closePanel()
    super.destroy()
  }
}

const panels = { locator: LocatorSourceSetting, query: QuerySourceSetting }
