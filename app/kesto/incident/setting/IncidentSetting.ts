import type Popup from 'kesto/controls/Popup'
import SimpleTable from 'kesto/controls/SimpleTable'
import type EntryEditor from 'kesto/EntryEditor'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import SettingForm from 'kesto/SettingForm'
import showMissingLayers from 'kesto/showMissingLayers'
import findLayers from '../findLayers'
import type IncidentConfig from '../IncidentConfig'
import type { DistanceUnit, TabConfig } from '../IncidentConfig'
import FieldPicker from './FieldPicker'
import template from './IncidentSetting.html?raw'
import type SettingTexts from './SettingTexts'
import TabRow from './TabRow'
import { advConfigFormat, type TabFormat } from './tabFormats'
import WeatherLayerChooser from './WeatherLayerChooser'
import './css/incidentSetting.css'

const units: DistanceUnit[] = ['miles', 'kilometers', 'feet', 'meters', 'yards', 'nauticalMiles']

/** Base class for the settings pages of both incident widgets. */
export default class IncidentSetting<Nls extends SettingTexts = SettingTexts> extends SettingForm<
  IncidentConfig,
  Nls
> {
  static override baseClass = 'kesto-incident-setting'
  static override templateString = template

  protected tabFormat: TabFormat = advConfigFormat
  /** All layers of the map, without groups. */
  protected layers: LayerInfo[] = []

  // If the distance is empty or 0, the previous one stays.
  txt_maximumDistance = this.bound(
    'maxDistance',
    this.distanceBox('txt_maximumDistance', 'maximum_distance_lbl'),
    {
      show: (distance) => distance || undefined,
      store: (distance) => distance || undefined,
    },
  )
  chk_routing = this.bound('enableRouting', this.checkBox('chk_routing', 'routing_checkBox'))
  buffer_lbl = this.bound(
    'bufferLabel',
    this.textBox('buffer_lbl', 'buffer_text_lbl', { value: this.nls.buffer_lbl }),
    {
      show: (label) => label || undefined,
      // Don't store the default label, because it depends on the user's language.
      store: (label) => (label === this.nls.buffer_lbl ? this.config.bufferLabel && '' : label),
    },
  )
  buffer_max = this.bound(
    'bufferRange.maximum',
    this.distanceBox('buffer_max', 'buffer_max_lbl', { required: true }),
  )
  buffer_min = this.bound(
    'bufferRange.minimum',
    this.distanceBox('buffer_min', 'buffer_min_lbl', {
      required: true,
      invalidMessage: this.nls.invalidRange,
      validator: (minimum: string) =>
        Number(minimum) < (this.buffer_max.getValue() ?? Number.POSITIVE_INFINITY),
    }),
  )

  chk_weather = this.checkBox('chk_weather', 'weather_checkBox')
  /** The titles of the weather layers, separated by commas, and their stored names. */
  private weather: Pick<TabConfig, 'layers' | 'layerNames'> = {}
  /** The map's layers, including groups and their contents. */
  private infos: LayerInfo[] = []
  tabTable = this.own(
    new SimpleTable<TabRow>(
      {
        fields: [
          { name: 'layer', title: this.nls.layerName, type: 'empty' },
          { name: 'type', title: this.nls.layerType, type: 'empty', width: 180 },
          { name: 'label', title: this.nls.layerLabel, type: 'empty' },
          {
            name: 'actions',
            title: this.nls.actions,
            type: 'actions',
            width: 150,
            actions: ['edit', 'up', 'down', 'delete'],
          },
        ],
        selectable: false,
        toRow: () => ({}),
      },
      this.attached('tabTable'),
    ),
  )
  private dialog?: Popup

  override postCreate(): void {
    super.postCreate()
    const list = this.attached<HTMLSelectElement>('selectUnits')
    list.append(...units.map((unit) => new Option(this.nls[unit], unit)))
    // If the stored unit isn't in the list, it stays.
    this.bound('distanceUnits', list, { store: (unit) => unit || undefined })
    this.bound('tabs', {
      getValue: () => this.getTabs(),
      setValue: (tabs: TabConfig[]) => this.showTabs(tabs),
    })
    this.listen(this.buffer_max.inputNode, 'change', () => this.buffer_min.validate())
    this.listen(this.attached('btnSelectLayers'), 'click', () => this._onBtnSelectLayersClicked())
    this.listen(this.attached('btnAddTab'), 'click', () => this._addTabRow().selectLayers.focus())
    this.tabTable.on('actions-edit', (tr) => this._onEditLayerClicked(this.tabTable.entryOf(tr)!))
    this.own({ remove: () => this.dialog?.close() })
  }

  /** Loads the map's layers, because the author creates tabs for them. */
  protected override complete(config: IncidentConfig) {
    return async (signal: AbortSignal): Promise<IncidentConfig> => {
      const { map, nls } = this
      if (!map?.itemId) throw new Error(nls.missingLayerInWebMap)
      const { _layerInfos } = await LayerInfos.getInstance(map, map.itemInfo)
      signal.throwIfAborted()
      this.infos = _layerInfos
      this.setLayers(_layerInfos)
      return config
    }
  }

  private get completeConfig(): IncidentConfig {
    return { ...this.defaults, ...this.config }
  }

  protected setLayers(infos: LayerInfo[]): void {
    this.layers = infos.flatMap(({ subtree }) => subtree.filter((info) => info.isLeaf()))
    this.attached('btnAddTab').hidden = !this.layers.length
    this.attached('layerStatus').textContent = this.layers.length ? '' : this.nls.missingLayerInWebMap
  }

  private distanceBox(attachPoint: string, text: string & keyof SettingTexts, options: object = {}) {
    return this.numberBox(attachPoint, text, { min: 0, invalidMessage: this.nls.invalidDistance, ...options })
  }

  // The tabs

  private showTabs(tabs: TabConfig[] = []): void {
    const weather = this.completeConfig.special_layer?.value
    this.tabTable.clear()
    const weatherTab = tabs.findLast(({ type }) => type === weather)
    this.chk_weather.setValue(!!weatherTab)
    this.showWeatherLayers(weatherTab)
    for (const tab of tabs) if (tab.type !== weather) this._addTabRow(tab)
  }

  private getTabs(): TabConfig[] {
    const tabs = this.tabTable.getValue().map((row) => row.getTab())
    if (!this.chk_weather.getValue()) return tabs
    const { value, label, url } = this.completeConfig.special_layer!
    return [{ label, type: value as 'weather', ...this.weather, url }, ...tabs]
  }

  _addTabRow(tab?: TabConfig): TabRow {
    const { layers, nls, tabFormat } = this
    const row = new TabRow({ layers, nls, tabFormat, tab })
    const { tr } = this.tabTable.putEntry(row)
    const parts = [row.selectLayers, row.selectTypes, row.labelText]
    for (const [index, part] of parts.entries()) tr!.cells[index]!.append(part)
    return row
  }

  _onEditLayerClicked(row: TabRow): void {
    const { nls, map, layers, tabFormat } = this
    const tab = row.openTab()
    const picker = new FieldPicker({ nls, map, layers, tabFormat, tab })
    this.openEditor(picker, `${nls.selectFields}: ${tab.layers}`, () => row.setFields(picker.getFields()))
  }

  // The weather

  _onBtnSelectLayersClicked(): void {
    const { nls, map } = this
    const chooser = new WeatherLayerChooser({ nls, map, selected: this.weather.layers })
    this.openEditor(chooser, nls.selectLayers, () =>
      this.showWeatherLayers({ layers: chooser.getSelected() }),
    )
  }

  private showWeatherLayers(tab: Pick<TabConfig, 'layers' | 'layerNames'> = {}): void {
    const { names, removed } = findLayers(this.infos.toReversed(), { ...tab, type: 'weather' })
    const titles = [...new Set(names.map(({ title }) => title ?? ''))]
    const hasIds = names.some(({ id }) => id)
    this.weather = { layers: tab.layers && titles.join(), ...(hasIds && { layerNames: names }) }
    const layers = titles.filter((title) => !removed.includes(title)).join()
    this.attached('currentlySelectedLayer').textContent = layers
    showMissingLayers(this.attached('goneWeatherLayers'), removed, () => this.showWeatherLayers({ layers }))
  }

  private openEditor(editor: EntryEditor<SettingTexts>, title: string, save: () => void): void {
    this.dialog = editor.openDialog({
      title,
      width: 830,
      onOk: () => {
        save()
        editor.popup?.close()
      },
    })
  }
}
