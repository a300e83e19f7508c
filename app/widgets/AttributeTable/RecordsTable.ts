import type { Attributes } from 'corvane/graphic'
import Grid, { type GridColumn, type GridStore, type RowId } from 'kesto/controls/Grid'
import LoadingIndicator from 'kesto/controls/LoadingIndicator'
import showIncompleteNote from 'kesto/utils/showIncompleteNote'
import { localizeNumber } from 'kesto/utils/texts'
import Control from 'toolkit/Control'
import formFor, { type PluralForms } from 'toolkit/formFor'
import type { Texts } from 'toolkit/i18n'
import make from 'toolkit/make'
import type { FieldRecord } from './AttributeTableConfig'

export interface RecordsTableOptions {
  nls: Texts
  parentWidget?: unknown
}

export interface RecordsTableEvents {
  /** New rows have been loaded. */
  'data-loaded': object
  'row-click': { table: RecordsTable; selectedIds: RowId[] }
  'clear-selection': object
}

const template = `
<div class="kesto-attribute-table">
  <div class="records" data-attach-point="recordsNode"></div>
  <div class="footer" role="status" data-attach-point="footer"></div>
</div>`

/**
 * The records of one tab: a grid, and a footer that counts them. Has the functions that the toolbar needs for both
 * kinds of tables.
 */
export default abstract class RecordsTable extends Control<RecordsTableEvents> {
  nls: Texts
  parentWidget: unknown
  grid: Grid | null = null
  selectionRows: RowId[] = []
  /** Whether only the selected records are shown. */
  showSelected = false
  tableCreated = false
  actived = false
  footer = this.attached('footer')
  selectedRowsLabel = make('span', 'self-footer', { dir: 'auto' })
  loading = this.own(new LoadingIndicator({ hidden: true }))
  _requestStatus: 'initial' | 'processing' | 'fulfilled' | 'canceled' = 'initial'
  #records = this.attached('recordsNode')

  constructor({ nls, parentWidget = null }: RecordsTableOptions) {
    super({ template })
    this.nls = nls
    this.parentWidget = parentWidget
    this.loading.placeAt(this.domNode)
    this.own({ remove: () => this.grid?.destroy() })
  }

  /** The name for exported files, and the grid's label for screen readers. */
  protected abstract get title(): string
  abstract startQuery(request?: object): Promise<void>
  abstract exportToCSV(fileName?: string): Promise<void> | undefined

  active(): void {
    this.actived = true
  }

  deactive(): void {
    this.actived = false
  }

  changeHeight(height: number): void {
    if (height >= 0) this.domNode.style.height = `${height}px`
  }

  showRefreshing(isBusy: boolean): void {
    if (isBusy) this.loading.show()
    else this.loading.hide()
  }

  cancelThread(): void {
    this.stopLoading(this.#records)
    if (this._requestStatus === 'processing') this._requestStatus = 'canceled'
  }

  isCanceled(): boolean {
    return this._requestStatus === 'canceled'
  }

  /**
   * Starts a new read, and cancels the previous one. If it fails, an error with a retry button replaces the records.
   */
  protected read<T>(request: (signal: AbortSignal) => Promise<T>, show: (result: T) => void): Promise<void> {
    this.cancelThread()
    this._requestStatus = 'processing'
    const handleResult = (result: T) => {
      show(result)
      this._requestStatus = 'fulfilled'
    }
    return this.load(request, handleResult, this.#records)
  }

  /** Shows the records. The columns are only created the first time: the user may have moved or hidden some since. */
  protected createTable(
    columns: GridColumn[],
    store: GridStore,
    count: number,
    sortable: boolean,
    isComplete?: boolean,
  ): void {
    if (!this.grid) {
      this.#records.replaceChildren()
      this.grid = new Grid({ label: this.title, columns })
      this.grid.on('select', (ids) => this.onRowClick(ids))
      this.grid.on('open', (id) => {
        if (!this.selectionRows.includes(id)) this.onRowClick([id])
        void this.zoomTo()
      })
      this.grid.placeAt(this.#records)
      this.grid.startup()
    }
    this.grid.sortable = sortable
    this.grid.store = store
    this.showSelected = false
    const countLabel = make('span', 'self-footer', { dir: 'auto', textContent: this.countText(count) })
    const incompleteNote = showIncompleteNote(make('span', 'self-footer'), isComplete)
    this.footer.replaceChildren(countLabel, this.selectedRowsLabel, incompleteNote)
    this.tableCreated = true
    this.select(this.selectionRows)
  }

  /** Replaces the grid with a message. */
  protected showNotice(text: string): void {
    this.grid?.destroy()
    this.grid = null
    this.tableCreated = this.showSelected = false
    this.selectionRows = []
    this.footer.replaceChildren()
    this.#records.replaceChildren(make('p', 'notice', { textContent: text }))
  }

  protected countText(count: number): string {
    return this.formatCount(count, 'features')
  }

  private formatCount(count: number, key: string): string {
    return `\u00a0${localizeNumber(count)}\u00a0${formFor(count, this.nls[key] as string | PluralForms)}\u00a0`
  }

  protected select(ids: RowId[]): void {
    this.selectionRows = ids
    if (this.grid) this.grid.selected = ids
    this.selectedRowsLabel.textContent = this.formatCount(ids.length, 'selected')
  }

  protected onRowClick(ids: RowId[]): void {
    this.select(ids)
    this.emit('row-click', { table: this, selectedIds: [...ids] })
  }

  getSelectedRows(): RowId[] {
    return this.selectionRows
  }

  /** The selected records that have been loaded. */
  getSelectedRowsData(): Attributes[] {
    return this.selectionRows.map((id) => this.grid?.store?.get(id)).filter((row) => row !== undefined)
  }

  toggleSelectedRecords(): void {
    if (this.showSelected) this.showAllRecords()
    else this.showSelectedRecords()
  }

  showSelectedRecords(): void {
    if (!this.grid || !this.selectionRows.length) return
    this.grid.query = this.selectionRows
    this.showSelected = true
  }

  showAllRecords(): void {
    if (this.grid && this.showSelected) this.grid.query = undefined
    this.showSelected = false
  }

  clearSelection(resetQuery = false): void {
    this.select([])
    if (resetQuery) this.showAllRecords()
    this.emit('clear-selection', {})
  }

  /** Shows or hides the list of columns, next to the element that opens it. */
  toggleColumns(anchor?: HTMLElement): void {
    this.grid?.toggleColumns(anchor)
  }

  refresh(): Promise<void> {
    return this.startQuery()
  }

  zoomTo(): Promise<void> | undefined {
    return undefined
  }

  /** The fields of the visible columns, for an exported file. */
  protected getVisibleFields(fields: FieldRecord[]): FieldRecord[] {
    const visibleColumns = (this.grid?.columns ?? []).filter(({ hidden }) => !hidden)
    return visibleColumns.flatMap((column) => fields.find(({ name }) => name === column.field) ?? [])
  }
}
