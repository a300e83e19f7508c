import type StreamLayer from 'corvane/layers/StreamLayer'
import Message from 'kesto/controls/Message'
import SimpleTable from 'kesto/controls/SimpleTable'
import Control from 'toolkit/Control'
import type { FilterEntry } from '../StreamConfig'
import type texts from './nls/strings.json'
import SingleFilter from './SingleFilter'
import showSelected from './showSelected'

interface Options {
  nls: typeof texts
  streamLayer: StreamLayer
  filterList: FilterEntry[]
}

const template = `
<div>
  <section>
    <button type="button" class="kesto-btn" data-attach-point="addNew">\${addNew}</button>
    <div data-attach-point="filterTable"></div>
  </section>
  <section data-attach-point="editorsNode"></section>
</div>`

/** A list of filters, next to the settings of the selected one. */
export default class FilterConfig extends Control {
  private filterTable: SimpleTable<SingleFilter>

  constructor(private options: Options) {
    super({ template, texts: options.nls, baseClass: 'kesto-widget-stream-filter' })
    const { nls, filterList } = options
    const filterTable = this.own(
      new SimpleTable<SingleFilter>(
        {
          class: 'stream-filter-table',
          fields: [
            { name: 'name', title: nls.name, type: 'text' },
            { name: 'actions', title: '', type: 'actions', width: 100, actions: ['up', 'down', 'delete'] },
          ],
          toRow: ({ filterName }) => ({ name: filterName.value }),
        },
        this.attached('filterTable'),
      ),
    )
    this.filterTable = filterTable
    showSelected(filterTable)
    filterTable.on('row-delete', (row) => {
      filterTable.entryOf(row)!.destroy()
      if (!filterTable.selectedRow) this.selectFirst()
    })
    this.listen(this.attached('addNew'), 'click', () => this.addNew())
    for (const entry of filterList) this.add(entry)
    this.selectFirst()
  }

  getConfig(): FilterEntry[] {
    return this.filterTable.getValue().map((editor) => editor.getConfig())
  }

  /** Returns whether all filters are complete. If not, selects the first incomplete one and tells the user. */
  reportValidity(): boolean {
    const { filterTable } = this
    const row = filterTable.getRows().find((row) => !filterTable.entryOf(row)!.isComplete())
    if (!row) return true
    filterTable.selectRow(row)
    // Now that the filter is visible, this moves the focus to the missing value.
    filterTable.entryOf(row)!.isComplete()
    new Message({ text: this.options.nls.setFilterTip })
    return false
  }

  private add(entry: Partial<FilterEntry>): HTMLTableRowElement | null {
    const { filterTable } = this
    const { nls, streamLayer } = this.options
    const editor = this.own(new SingleFilter({ nls, streamLayer, entry }))
    editor.domNode.hidden = true
    const { tr } = filterTable.putEntry(editor.placeAt(this.attached('editorsNode')))
    editor.on('filterNameChanged', (name: string) => filterTable.editRow(tr!, { name }))
    return tr
  }

  private addNew(): void {
    const row = this.add({})
    if (!row) {
      new Message({ text: this.options.nls.addFilterFailed })
      return
    }
    this.filterTable.selectRow(row)
    this.filterTable.entryOf(row)!.filterName.focus()
  }

  private selectFirst(): void {
    const [first] = this.filterTable.getRows()
    if (first) this.filterTable.selectRow(first)
  }
}
