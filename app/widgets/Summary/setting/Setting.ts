import type FeatureLayer from 'corvane/layers/FeatureLayer'
import Message from 'kesto/controls/Message'
import SimpleTable, { type SimpleTableField } from 'kesto/controls/SimpleTable'
import createSelectColumn from 'kesto/controls/simpleTable/createSelectColumn'
import findLayersOnMap from 'kesto/findLayersOnMap'
import SettingForm from 'kesto/SettingForm'
import { missingLayerOption } from 'kesto/showMissingLayers'
import make from 'toolkit/make'
import type SummaryConfig from '../SummaryConfig'
import type { SummaryField, SummaryLayer } from '../SummaryConfig'
import type texts from './nls/strings.json'
import summaryLayers, { type ListedLayer } from './summaryLayers'

/** The types of fields that can be summarized. */
const numericTypes = ['corvaneFieldTypeInteger', 'corvaneFieldTypeDouble', 'corvaneFieldTypeSmallInteger']

/** Sets the layer to summarize, and the statistics of its fields. */
export default class Setting extends SettingForm<SummaryConfig, typeof texts> {
  static override baseClass = 'kesto-widget-summary-setting'

  protected override needsMap = true
  selectLayer = this.attached<HTMLSelectElement>('selectLayer')
  filterSelect = this.attached<HTMLSelectElement>('filterSelect')
  summaryTable: SimpleTable | null = null
  summaryLayer = this.bound('summaryLayer', {
    getValue: () => this.readLayer(),
    setValue: (layer: SummaryLayer) => this.showLayer(layer),
  })
  featureCountLabel = this.bound(
    'featureCountLabel',
    this.textBox('featureCountLabel', 'featureCountLabel'),
    {
      show: (label?: string) => label || (this.config.showFeatureCount ? this.nls.count : ''),
    },
  )
  showFeatureCount = this.bound(
    'showFeatureCount',
    this.checkBox('showFeatureCount', 'showFeatureCount', {
      onChange: (isShown) => {
        this.featureCountLabel.inputNode.readOnly = !isShown
      },
    }),
  )
  displayCluster = this.bound('displayCluster', this.checkBox('displayCluster'))
  private btnAdd = this.attached('btnAddSummaryField')
  /** The stored settings, with the layer's current ID on the map. */
  private stored: SummaryLayer = {}
  /** Undefined if the layer isn't on the map. */
  private storedLayer: FeatureLayer | undefined

  override postCreate(): void {
    super.postCreate()
    const { map, selectLayer } = this
    this.listen(selectLayer, 'change', () => this.showFields())
    this.listen(this.btnAdd, 'click', () => this.summaryTable?.addRow({}))
    if (!map) return
    // If a layer's service is slow, the layer is added to the map later.
    this.own(
      map.on('layer-add', ({ layer }) => {
        if (this.isFilled && summaryLayers(map).some((listed) => listed.layer === layer))
          this.showLayer(this.readLayer())
      }),
    )
  }

  private showLayer(stored: SummaryLayer): void {
    const { selectLayer, map, nls } = this
    const layers = summaryLayers(map)
    const namesOf = ({ id, label: title, layer }: ListedLayer) => ({ id, title, url: layer.url })
    const { name: title, layerUrl } = stored
    const [found] = findLayersOnMap([{ id: stored.id, title, url: layerUrl }], layers, namesOf, map)
    const id = found?.id ?? stored.id
    this.stored = { ...stored, id, url: id }
    this.storedLayer = found?.layer
    const choices = Object.fromEntries(layers.map((listed) => [listed.id, listed.label]))
    // If the layer's service doesn't respond, the layer may come back.
    if (id && found === null) choices[id] = title || id
    fillSelect(selectLayer, choices, id)
    if (id && found === undefined) selectLayer.prepend(missingLayerOption(title || id, id))
    const isEmpty = !selectLayer.options.length
    this.btnAdd.hidden = isEmpty
    if (isEmpty) new Message({ text: nls.missingLayerInWebMap })
    this.showFields()
  }

  /** Undefined if the selected layer isn't on the map, even if another one has its ID now. */
  private get selectedLayer(): ListedLayer | undefined {
    const { value, selectedOptions } = this.selectLayer
    return selectedOptions[0]?.disabled ? undefined : summaryLayers(this.map).find(({ id }) => id === value)
  }

  /** Lists the fields of the selected layer. Stored fields are listed even if the layer no longer has them. */
  private showFields(): void {
    const { filterField, fields } = this.stored
    const layer = this.selectedLayer?.layer
    const isStored = layer === this.storedLayer
    const layerFields = (layer?.fields ?? []).filter(({ name }) => name !== layer!.objectIdField)
    const labelsOf = (list: typeof layerFields) =>
      Object.fromEntries(list.map(({ name, alias }) => [name, alias]))
    const filterFields: Record<string, string> = { '': '-', ...labelsOf(layerFields) }
    if (isStored && filterField) filterFields[filterField] ??= filterField
    // The first option can be a field, because JavaScript puts names such as "2024" before all others.
    const isListed = !!filterField && Object.hasOwn(filterFields, filterField)
    fillSelect(this.filterSelect, filterFields, isListed ? filterField : '')

    const summaryFields = (isStored && fields) || []
    const numericFields = labelsOf(layerFields.filter(({ type }) => numericTypes.includes(type)))
    for (const { field } of summaryFields) numericFields[field] ??= field
    this.summaryTable?.destroy()
    this.summaryTable = this.makeTable(numericFields)
    for (const field of summaryFields) this.summaryTable.addRow({ ...field })
  }

  private makeTable(numericFields: Record<string, string>): SimpleTable {
    const { nls } = this
    const types = { SUM: nls.sum, AVG: nls.avg, MIN: nls.min, MAX: nls.max }
    const table = new SimpleTable({
      selectable: false,
      fields: [
        createSelectColumn({ name: 'type', title: nls.type, width: 100 }, types),
        createSelectColumn({ name: 'field', title: nls.field }, numericFields),
        createTextColumn('label', nls.label),
        {
          name: 'actions',
          title: nls.actions,
          type: 'actions',
          width: 110,
          actions: ['up', 'down', 'delete'],
        },
      ],
    })
    return this.own(table).placeAt(this.attached('tableNode'))
  }

  private readLayer(): SummaryLayer {
    const { selectLayer, filterSelect, summaryTable } = this
    const rows = (summaryTable?.getData() ?? []) as unknown as SummaryField[]
    const fields = rows.map(({ type, label, field }) => ({ type, label, field }))
    const { value: id } = selectLayer
    if (!id) return { fields }
    const { selectedLayer } = this
    const { name, layerUrl } = selectedLayer
      ? { name: selectedLayer.label, layerUrl: selectedLayer.layer.url }
      : this.stored
    return { id, name, url: id, ...(layerUrl && { layerUrl }), filterField: filterSelect.value, fields }
  }
}

/** Fills a list. If it doesn't contain the value, the first option is selected. */
function fillSelect(select: HTMLSelectElement, choices: Record<string, string>, value = ''): void {
  select.replaceChildren(...Object.entries(choices).map(([name, text]) => new Option(text, name)))
  if (Object.hasOwn(choices, value)) select.value = value
}

function createTextColumn(name: string, title: string): SimpleTableField {
  const inputIn = (cell: HTMLElement) => cell.firstElementChild as HTMLInputElement
  return {
    name,
    title,
    type: 'extension',
    create: (cell) => cell.append(make('input', 'kesto-input', { ariaLabel: title })),
    setValue: (cell, value) => {
      inputIn(cell).value = String(value ?? '')
    },
    getValue: (cell) => inputIn(cell).value,
  }
}
