import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type { SettingOptions } from 'kesto/BaseWidgetSetting'
import CheckBox from 'kesto/controls/CheckBox'
import Message from 'kesto/controls/Message'
import SimpleTable, { type SimpleTableField } from 'kesto/controls/SimpleTable'
import EntryEditor from 'kesto/EntryEditor'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import { sanitizeHTML } from 'toolkit/html'
import make from 'toolkit/make'
import unescapeLabel from 'toolkit/unescapeLabel'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import findLayers from '../findLayers'
import getSelectedItems, { type SelectedItem } from '../getSelectedItems'
import type { TabConfig } from '../IncidentConfig'
import template from './FieldPicker.html?raw'
import FieldRow from './FieldRow'
import fitsColumn from './fitsColumn'
import type SettingTexts from './SettingTexts'
import type { TabFormat } from './tabFormats'

interface Options extends SettingOptions {
  tab: TabConfig
  /** All layers of the map, without groups. */
  layers: LayerInfo[]
  tabFormat: TabFormat
}

/** The controls for the number, total area, or total length of a layer's features. */
interface TotalControls {
  box: CheckBox
  label?: ValidationTextBox
}

const numericTypes = ['Integer', 'SmallInteger', 'Double']
const textTypes = ['String', 'Date']
/** How many fields a tab shows of single features. */
const maxFields = 3

/** Lets the author select what a tab shows of its layers: fields of single features, or totals. */
export default class FieldPicker extends EntryEditor<SettingTexts> {
  static override baseClass = 'kesto-incident-fields'
  static override templateString = template

  declare private tab: TabConfig
  declare private layers: LayerInfo[]
  declare private tabFormat: TabFormat

  private fieldTable = this.own(
    new SimpleTable<FieldRow>(
      { fields: this.columns, selectable: false, toRow: () => ({}) },
      this.attached('fieldTable'),
    ),
  )
  private totals = new Map(
    this.isSummary ? (['count', 'area', 'length'] as const).map((type) => [type, this.addTotal(type)]) : [],
  )
  private objectIdField = ''
  private url = ''
  private fields: { name: string; alias: string }[] = []

  constructor(options: Options) {
    super(options)
  }

  override startup(): void {
    super.startup()
    this.listen(this.attached('btnAddField'), 'click', () => this.addField())
    void this.load(
      () => this.loadLayers(),
      (layers) => this.show(layers),
    )
  }

  /** Returns null if nothing was selected. */
  getFields(): ReturnType<TabFormat['write']> | null {
    const totals = [...this.totals].filter(([, { box }]) => box.getValue())
    const items: SelectedItem[] = [
      ...totals.map(([type, { label }]) => ({
        type,
        expression: this.objectIdField,
        label: sanitizeHTML(label?.value ?? '') || this.nls[type],
      })),
      ...this.fieldTable.getValue().map((row) => row.getItem()),
    ]
    return items.length ? this.tabFormat.write(this.url, items) : null
  }

  private get isSummary(): boolean {
    return this.tab.type === 'summary'
  }

  /** Whether the author can set labels for the totals. */
  private get hasLabels(): boolean {
    return this.isSummary && this.tabFormat.key === 'advStat'
  }

  private get columns(): SimpleTableField[] {
    const { nls, isSummary, hasLabels } = this
    const createEmptyColumn = (name: string, title: string): SimpleTableField => ({
      name,
      title,
      type: 'empty',
    })
    return [
      createEmptyColumn('layer', nls.field),
      ...(hasLabels ? [createEmptyColumn('label', nls.layerLabel)] : []),
      ...(isSummary ? [createEmptyColumn('type', nls.statistic)] : []),
      { name: 'actions', title: nls.actions, type: 'actions', width: 120, actions: ['up', 'down', 'delete'] },
    ]
  }

  private addTotal(type: 'count' | 'area' | 'length'): TotalControls {
    const { nls } = this
    const container = make('div', 'total')
    this.attached('chk_summary').append(container)
    const box = new CheckBox({ text: nls[`${type}_checkBox`] })
    this.own(box).placeAt(container)
    if (!this.hasLabels) return { box }
    const label = new ValidationTextBox({
      label: nls[`${type}_label`],
      placeholder: nls[`${type}_label`],
      disabled: true,
      validator: fitsColumn,
      invalidMessage: nls.invalid_string_width,
    })
    this.own(label).placeAt(container)
    box.onChange = (isChecked) => {
      label.disabled = !isChecked
      if (isChecked) label.value ||= nls[type]
    }
    return { box, label }
  }

  private async loadLayers(): Promise<FeatureLayer[]> {
    const { layers, missing } = findLayers(this.layers.toReversed(), this.tab)
    const found = await Promise.all(layers.map((info) => info.getLayerObject()))
    if (!found.length || missing.length || found.includes(null)) throw new Error(this.nls.missingLayer)
    return found as FeatureLayer[]
  }

  private show(layers: FeatureLayer[]): void {
    const [{ objectIdField, url: layerUrl }, ...others] = layers as [FeatureLayer]
    const { advConfig, advStat } = this.tab
    this.objectIdField = objectIdField
    // The URL distinguishes the layer from others with the same title. A tab with several layers keeps its URL.
    this.url = (others.length ? (advConfig ?? advStat)?.url : layerUrl) ?? ''
    const types = [...numericTypes, ...(this.isSummary ? [] : textTypes)].map(
      (type) => `corvaneFieldType${type}`,
    )
    const all = layers.flatMap(({ url, fields }) => (url && fields) || [])
    const supported = all.filter(({ type }) => types.includes(type))
    this.fields = supported.filter(
      ({ name }, index) => supported.findIndex((other) => other.name === name) === index,
    )
    this.attached('btnAddField').hidden = !this.fields.length
    for (const item of getSelectedItems(this.tab, { fields: all })) {
      const total = this.totals.get(item.type as 'count')
      if (total?.label) total.label.value = unescapeLabel(item.label)
      if (total) total.box.check()
      else this.addRow(item)
    }
    const hasGeometry = (type: string) =>
      layers.some(({ geometryType }) => !geometryType || geometryType === `corvaneGeometry${type}`)
    this.totals.get('area')?.box.setStatus(hasGeometry('Polygon'))
    this.totals.get('length')?.box.setStatus(hasGeometry('Polyline'))
    this.allowOk(true)
  }

  private addField(): void {
    if (this.isSummary || this.fieldTable.getRows().length < maxFields) this.addRow().selectFields.focus()
    else new Message({ text: this.nls.max_records })
  }

  private addRow(item?: SelectedItem): FieldRow {
    const { fields, nls, isSummary: isStatistic, hasLabels: hasLabel } = this
    const row = new FieldRow({ fields, nls, isStatistic, hasLabel, item })
    const { tr } = this.fieldTable.putEntry(row)
    for (const [index, part] of row.parts.entries()) tr!.cells[index]!.append(part)
    return row
  }
}
