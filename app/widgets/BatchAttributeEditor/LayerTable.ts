import type Graphic from 'corvane/graphic'
import SimpleTable from 'kesto/controls/SimpleTable'
import type { FilterObject } from 'kesto/filter/FilterObject'
import openFilterDialog from 'kesto/filter/openFilterDialog'
import { localizeNumber } from 'kesto/utils/texts'
import type Handle from 'toolkit/Handle'
import type { LayerRecord } from './BatchConfig'
import type LayerSyncDetails from './layerSyncDetails'
import type { MapLayer } from './mapLayers'
import type texts from './nls/strings.json'

type Row = HTMLTableRowElement

export interface UpdateLayer extends MapLayer {
  record: LayerRecord
  /** The features that this widget has selected. Other tools may select others in the layer. */
  features: Graphic[]
}

interface AppliedFilter {
  expr: FilterObject
  filter: Handle
}

const statusClasses = ['syncProcessing', 'syncComplete', 'syncSkipped', 'syncFailed'] as const

/**
 * A width of at least `minWidth` pixels that fits the heading's longest word, which would otherwise break on phones.
 */
function widthFor(title: string, minWidth: number): string {
  const longest = Math.max(...title.split(/\s/).map((word) => word.length))
  return `max(${minWidth}px, ${longest * 1.1}ch + 12px)`
}

/** The editable layers. Users can include or filter each of them, and see how many features are selected and saved. */
export default class LayerTable extends SimpleTable<UpdateLayer> {
  expressionLayers = new Map<UpdateLayer, AppliedFilter>()

  constructor(
    private nls: typeof texts,
    private onFiltered: () => void,
  ) {
    const { colFilter, colLabel, colSelectable, colSyncStatus, numSelected } = nls.layerTable
    super({
      selectable: false,
      fields: [
        { name: 'isSelectable', title: colSelectable, type: 'checkbox', class: 'editable', width: 30 },
        { name: 'actions', title: colFilter, type: 'actions', width: 34, actions: ['edit'] },
        {
          name: 'numSelected',
          title: numSelected,
          type: 'text',
          class: 'selectioncount',
          width: widthFor(numSelected, 63),
        },
        { name: 'label', title: colLabel, type: 'text' },
        { name: 'syncStatus', title: colSyncStatus, type: 'text', width: widthFor(colSyncStatus, 80) },
        { name: 'ID', type: 'text', hidden: true },
      ],
      toRow: ({ title, id }) => ({ isSelectable: true, numSelected: '0', label: title, ID: id }),
    })
    this.on('actions-edit', (row) => this._showFilter(row))
  }

  get checkedLayers(): UpdateLayer[] {
    return this.getValue().filter((entry) => this.getRowData(this.#rowOf(entry))!['isSelectable'] === true)
  }

  /** Shows the number of selected features. Returns true if there may be more, because services have a limit. */
  showCount(entry: UpdateLayer): boolean {
    const { length } = entry.features
    const row = this.#rowOf(entry)
    const isAtLimit = length > 0 && length >= entry.layer.maxRecordCount
    this.editRow(row, { numSelected: localizeNumber(length) })
    for (const name of ['label', 'numSelected'])
      cellOf(row, name).classList.toggle('maxRecordCount', isAtLimit)
    return isAtLimit
  }

  showSkipped(entry: UpdateLayer): void {
    this.#showStatus(entry, this.nls.featuresSkipped, 'syncSkipped')
  }

  showProgress({ layerID, recordsSynced, totalRecordsToSync, complete }: LayerSyncDetails): void {
    const entry = this.getValue().find(({ id }) => id === layerID)!
    const isSaved = recordsSynced === totalRecordsToSync
    const state = isSaved ? 'syncComplete' : complete ? 'syncFailed' : 'syncProcessing'
    this.#showStatus(entry, `${localizeNumber(recordsSynced)} / ${localizeNumber(totalRecordsToSync)}`, state)
  }

  _clearRowHighlight(): void {
    for (const row of this.getRows()) {
      this.editRow(row, { numSelected: '0', syncStatus: '' })
      for (const cell of row.cells) cell.classList.remove('maxRecordCount', ...statusClasses)
    }
  }

  clearFilters(): void {
    for (const [entry, { filter }] of this.expressionLayers) {
      filter.remove()
      this.#markFiltered(entry, false)
    }
    this.expressionLayers.clear()
  }

  _showFilter(row: Row): void {
    const { filterPopup: title, noFilterTip, setFilterTip } = this.nls
    const entry = this.entryOf(row)!
    const { layer } = entry
    const { expr = null } = this.expressionLayers.get(entry) ?? {}
    const description = { fields: layer.fields.map((field) => field.toJson()) }
    const tips = { title, noFilterTip, setFilterTip }
    const popup = openFilterDialog(tips, layer.url!, expr, description, (newFilter) => {
      this.expressionLayers.get(entry)?.filter.remove()
      this.expressionLayers.set(entry, { expr: newFilter, filter: layer.addFilter(newFilter.expr!) })
      this.#markFiltered(entry, newFilter.expr !== '1=1')
      this.onFiltered()
    })
    this.own({ remove: () => popup.close() })
  }

  #markFiltered(entry: UpdateLayer, isFiltered: boolean): void {
    cellOf(this.#rowOf(entry), 'label').classList.toggle('filtered', isFiltered)
  }

  #showStatus(entry: UpdateLayer, syncStatus: string, state: (typeof statusClasses)[number]): void {
    const row = this.#rowOf(entry)
    this.editRow(row, { syncStatus })
    for (const name of statusClasses) cellOf(row, 'syncStatus').classList.toggle(name, name === state)
  }

  #rowOf(entry: UpdateLayer): Row {
    return this.getRows().find((row) => this.entryOf(row) === entry)!
  }
}

function cellOf(row: Row, name: string): HTMLElement {
  return row.querySelector<HTMLElement>(`.${name}`)!
}
