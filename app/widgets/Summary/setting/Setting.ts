import Message from 'kesto/controls/Message'
import SimpleTable, { type SimpleTableField } from 'kesto/controls/SimpleTable'
import selectColumn from 'kesto/controls/simpleTable/selectColumn'
import SettingForm from 'kesto/SettingForm'
import make from 'toolkit/make'
import type SummaryConfig from '../SummaryConfig'
import type { SummaryField, SummaryLayer } from '../SummaryConfig'
import type texts from './nls/strings.json'
import summaryLayers from './summaryLayers'

/** Of these there are sums and averages. */
const numeric = ['corvaneFieldTypeInteger', 'corvaneFieldTypeDouble', 'corvaneFieldTypeSmallInteger']

/** The layer that is summed up, and which of its fields are. */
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

  override postCreate(): void {
    super.postCreate()
    const { map, selectLayer } = this
    this.listen(selectLayer, 'change', () => this.showFields(selectLayer.value, this.config.summaryLayer))
    this.listen(this.btnAdd, 'click', () => this.summaryTable?.addRow({}))
    if (!map) return
    // A slow service's layer joins the map later.
    this.own(
      map.on('layer-add', ({ layer }) => {
        if (this.isFilled && summaryLayers(map).some((listed) => listed.layer === layer))
          this.showLayer(this.readLayer())
      }),
    )
  }

  private showLayer(stored: SummaryLayer): void {
    const { selectLayer, map, nls } = this
    const { id, name } = stored
    const choices = Object.fromEntries(summaryLayers(map).map((listed) => [listed.id, listed.label]))
    // One that the map doesn't have now may come back.
    if (id) choices[id] ??= name || id
    offer(selectLayer, choices, id)
    const isEmpty = !selectLayer.options.length
    this.btnAdd.hidden = isEmpty
    if (isEmpty) new Message({ text: nls.missingLayerInWebMap })
    this.showFields(selectLayer.value, stored)
  }

  /** The fields of a layer; what is stored for it is there even if the layer doesn't have it any more. */
  private showFields(id: string, { url, id: storedId, filterField, fields }: SummaryLayer = {}): void {
    const layer = summaryLayers(this.map).find((listed) => listed.id === id)?.layer
    const isStored = (url || storedId) === id
    const offered = (layer?.fields ?? []).filter(({ name }) => name !== layer!.objectIdField)
    const labelsOf = (list: typeof offered) =>
      Object.fromEntries(list.map(({ name, alias }) => [name, alias]))
    const filters: Record<string, string> = { '': '-', ...labelsOf(offered) }
    if (isStored && filterField) filters[filterField] ??= filterField
    offer(this.filterSelect, filters, filterField)

    const lines = (isStored && fields) || []
    const numbers = labelsOf(offered.filter(({ type }) => numeric.includes(type)))
    for (const { field } of lines) numbers[field] ??= field
    this.summaryTable?.destroy()
    this.summaryTable = this.makeTable(numbers)
    for (const line of lines) this.summaryTable.addRow({ ...line })
  }

  private makeTable(numbers: Record<string, string>): SimpleTable {
    const { nls } = this
    const types = { SUM: nls.sum, AVG: nls.avg, MIN: nls.min, MAX: nls.max }
    const table = new SimpleTable({
      selectable: false,
      fields: [
        selectColumn({ name: 'type', title: nls.type, width: 100 }, types),
        selectColumn({ name: 'field', title: nls.field }, numbers),
        textColumn('label', nls.label),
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
    const lines = (summaryTable?.getData() ?? []) as unknown as SummaryField[]
    const fields = lines.map(({ type, label, field }) => ({ type, label, field }))
    const { value: id, selectedOptions } = selectLayer
    if (!id) return { fields }
    return { id, name: selectedOptions[0]!.text, url: id, filterField: filterSelect.value, fields }
  }
}

/** Where the value isn't offered, the first one is chosen. */
function offer(select: HTMLSelectElement, choices: Record<string, string>, value = ''): void {
  select.replaceChildren(...Object.entries(choices).map(([name, text]) => new Option(text, name)))
  if (Object.hasOwn(choices, value)) select.value = value
}

function textColumn(name: string, title: string): SimpleTableField {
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
