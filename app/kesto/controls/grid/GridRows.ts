import Control from 'toolkit/Control'
import make from 'toolkit/make'
import ColumnChooser from './ColumnChooser'
import { fillCell, type GridColumn, measureColumn, newLine, valueIn } from './GridColumn'
import GridHead from './GridHead'
import type { GridStore, Row, RowId, RowOrder, RowRange } from './GridStore'
import RowLayout from './RowLayout'
import RowPages from './RowPages'

export interface GridEvents {
  /** The user changed the selection. */
  select: [ids: RowId[]]
  /** The user opened a row with Enter or a double click. */
  open: [id: RowId]
  /** The user sorted, moved, hid, or resized columns. */
  'columns-change': []
}

/** The number of rows to request together if the store has no `batchCount`. */
const defaultPageSize = 100
/** Extra rows above and below those in view. */
const overscan = 8
/** Milliseconds without scrolling before a request for rows that are out of view is canceled. */
const cancelDelay = 100

const template = `
<div>
  <div class="scroller" data-attach-point="scroller">
    <div class="table" role="grid" aria-multiselectable="true" data-attach-point="tableNode">
      <div class="head" role="rowgroup" data-attach-point="headNode"></div>
      <div class="body" role="rowgroup" data-attach-point="bodyNode"></div>
    </div>
  </div>
  <p class="empty" hidden data-attach-point="emptyNode"></p>
  <div class="notice" hidden data-attach-point="noticeNode"></div>
  <div class="notice whole" hidden data-attach-point="idsNode"></div>
</div>`

/**
 * Any number of rows, with columns that the user can sort, move, hide, and resize. Only the rows in view are on the
 * page. The store is queried only for the parts that the user looks at, one after the other.
 */
export default abstract class GridRows extends Control<GridEvents> {
  #columns: GridColumn[] = []
  #store: GridStore | undefined
  #query: unknown
  #order: RowOrder | undefined
  /** The page of rows that is loading, or that failed. */
  #requestedPage: number | undefined
  #cancelTimer = 0
  /** The previous scroll position. Rows in the direction of scrolling load first. */
  #previousPosition = 0
  #columnChooser?: ColumnChooser
  #storeListener?: { remove(): void }
  #recordsByRow = new WeakMap<HTMLElement, Row>()
  #head = this.own(new GridHead())
  #scroller = this.attached('scroller')
  #table = this.attached('tableNode')
  #notice = this.attached('noticeNode')
  /** Separate from `#notice`, so that rows can load while the IDs of many more are loading. */
  #idsNotice = this.attached('idsNode')
  protected body = this.attached('bodyNode')
  protected pages = new RowPages(defaultPageSize)
  protected layout = new RowLayout()
  protected rows = new Map<number, HTMLElement>()
  /** The index of the only row that Tab stops at. */
  protected tabStop = 0

  constructor(label: string, empty: string, node?: HTMLElement | null) {
    super({ template, baseClass: 'kesto-grid' }, node)
    this.#table.ariaLabel = label
    this.attached('emptyNode').textContent = empty
    this.#head.placeAt(this.attached('headNode'))
    this.#head.on('sort', (column) => this.sortBy(column))
    this.#head.on('resize', () => this.setWidths(true))
    this.#head.on('fit', (column) => this.fitColumn(column))
    this.#head.on('move', (column, index) => this.moveColumn(column, index))
    this.listen(this.#scroller, 'scroll', () => this.render(), { passive: true })
    this.listen(this.body, 'pointerover', ({ target }) => showFullText(target as HTMLElement))
    this.watchSize(() => this.resize(), this.#scroller)
    this.own({ remove: () => clearTimeout(this.#cancelTimer) })
    this.own({ remove: () => this.#storeListener?.remove() })
    this.own({ remove: () => this.#columnChooser?.destroy() })
  }

  protected abstract isSelected(record: Row): boolean

  /** Called when more rows have loaded. */
  protected onRowsLoaded(): void {}

  // Data and columns

  get columns(): readonly GridColumn[] {
    return this.#columns
  }

  set columns(columns: readonly GridColumn[]) {
    this.#columns = columns.map((column) => ({ ...column }))
    this.showColumns()
  }

  get store(): GridStore | undefined {
    return this.#store
  }

  /** Shows all rows of a store. The old rows stay until the new ones have loaded, and the selection is kept. */
  set store(store: GridStore | undefined) {
    this.#storeListener?.remove()
    this.#store = store
    this.#query = undefined
    this.#storeListener = store?.on?.('change', () => this.refresh())
    this.refresh()
  }

  get query(): unknown {
    return this.#query
  }

  /** Selects which of the store's rows are shown: a list of IDs, or whatever else the store supports. */
  set query(query: unknown) {
    this.#query = query
    this.goToTop()
    this.refresh()
  }

  get order(): RowOrder | undefined {
    return this.#order
  }

  /** Whether the user can sort the rows. Some stores don't support that. */
  set sortable(sortable: boolean) {
    for (const column of this.#columns) column.sortable = sortable
    if (!sortable) this.#order = undefined
    this.#head.show(this.visibleColumns, this.#order)
  }

  /** The number of rows, once the first ones have loaded. */
  get rowCount(): number {
    return this.layout.count
  }

  /** Loads the rows in view again. */
  refresh(): void {
    this.cancelLoadingIds()
    this.pages = new RowPages(this.#store?.batchCount ?? defaultPageSize)
    this.#requestedPage = undefined
    this.loadPage(this.pages.pageOf(this.layout.getVisibleRange().from))
  }

  /** Opens the list of columns to show, next to an element, or closes it if it is open. */
  toggleColumns(anchor: HTMLElement = this.attached('headNode')): void {
    if (this.#columnChooser?.isOpen) this.#columnChooser.close()
    else {
      this.#columnChooser?.destroy()
      this.#columnChooser = new ColumnChooser(this.#columns, () => this.changeColumns())
      this.#columnChooser.open(anchor)
    }
  }

  override resize(): void {
    const { clientHeight } = this.#scroller
    if (!clientHeight) return
    // The grid is visible now, so that texts can be measured.
    if (!this.layout.viewHeight) this.fitNewColumns()
    this.layout.rowHeight = Number.parseFloat(getComputedStyle(this.body).minBlockSize) || 30
    this.layout.viewHeight = Math.max(0, clientHeight - this.#head.domNode.offsetHeight)
    this.render()
  }

  // Columns

  private get visibleColumns(): GridColumn[] {
    return this.#columns.filter(({ hidden }) => !hidden)
  }

  private changeColumns(): void {
    this.showColumns()
    this.emit('columns-change')
  }

  private showColumns(): void {
    this.#head.show(this.visibleColumns, this.#order)
    this.fitNewColumns()
    for (const row of this.rows.values()) {
      const record = this.#recordsByRow.get(row)
      if (record) this.fillRow(row, record)
    }
    this.render()
  }

  private moveColumn(column: GridColumn, newIndex: number): void {
    const target = this.visibleColumns[newIndex]!
    const targetIndex = this.#columns.indexOf(target)
    this.#columns.splice(this.#columns.indexOf(column), 1)
    this.#columns.splice(targetIndex, 0, column)
    this.changeColumns()
  }

  private sortBy({ field }: GridColumn): void {
    const isSameField = this.#order?.attribute === field
    this.#order = { attribute: field, descending: isSameField && !this.#order!.descending }
    this.#head.show(this.visibleColumns, this.#order)
    this.goToTop()
    this.refresh()
    this.emit('columns-change')
  }

  /** Columns without a width fit the rows that are shown first. */
  private fitNewColumns(): void {
    const rows = this.shownRecords
    const isReady = rows.length > 0
    const widths = this.visibleColumns.map((column) => column.width ?? this.measureWidth(column, rows))
    if (isReady) for (const [index, column] of this.visibleColumns.entries()) column.width = widths[index]
    this.setWidths(false, widths)
  }

  private fitColumn(column: GridColumn): void {
    column.width = this.measureWidth(column, this.shownRecords)
    this.setWidths(true)
  }

  private get shownRecords(): Row[] {
    return [...this.rows.values()]
      .map((row) => this.#recordsByRow.get(row))
      .filter((record) => record !== undefined)
  }

  private measureWidth(column: GridColumn, rows: Row[]): number {
    return measureColumn(column, rows, getComputedStyle(this.#head.domNode).font)
  }

  private setWidths(isUserChange: boolean, widths = this.visibleColumns.map(({ width = 0 }) => width)): void {
    this.#table.style.setProperty('--columns', widths.map((width) => `${width}px`).join(' '))
    if (isUserChange) this.emit('columns-change')
  }

  // Rows

  /** Adds the rows in view to the page, and removes those that are out of view. */
  private render(): void {
    const layout = this.layout
    layout.position = this.#scroller.scrollTop
    const { from, to } = layout.getVisibleRange(overscan)
    // The row with the focus stays, however far away it is.
    const isNeeded = (index: number) => (index >= from && index <= to) || index === this.tabStop
    for (const [index, row] of this.rows) {
      if (isNeeded(index) && index < layout.count) continue
      row.remove()
      this.rows.delete(index)
    }
    let next: HTMLElement | null = null
    for (const index of this.getRenderedIndexes(from, to).reverse()) next = this.renderRow(index, next)
    this.requestMissingRows()
  }

  private getRenderedIndexes(from: number, to: number): number[] {
    const indexes = Array.from({ length: Math.max(0, to - from + 1) }, (_, step) => from + step)
    const tabStop = Math.min(this.tabStop, this.layout.count - 1)
    if (tabStop >= 0 && tabStop < from) indexes.unshift(tabStop)
    else if (tabStop > to) indexes.push(tabStop)
    return indexes
  }

  /** Inserts rows in order, because screen readers and text selections follow the DOM. */
  private renderRow(index: number, next: HTMLElement | null): HTMLElement {
    let row = this.rows.get(index)
    if (!row) {
      row = make('div', 'row', { role: 'row', ariaRowIndex: String(index + 2), tabIndex: -1 })
      row.classList.toggle('even', index % 2 === 1)
      if (index === this.tabStop) row.tabIndex = 0
      this.rows.set(index, row)
      this.body.insertBefore(row, next)
    }
    row.style.top = `${this.layout.topOf(index)}px`
    const record = this.pages.at(index)
    if (record && this.#recordsByRow.get(row) !== record) this.fillRow(row, record)
    else if (record === null) this.showMissing(row)
    return row
  }

  private fillRow(row: HTMLElement, record: Row): void {
    this.#recordsByRow.set(row, record)
    const cells = this.visibleColumns.map((column) => {
      const cell = make('div', `cell ${column.align ?? ''} ${column.className ?? ''}`, { role: 'gridcell' })
      fillCell(cell, column, record)
      return cell
    })
    row.replaceChildren(make('span', 'check', { ariaHidden: 'true' }), ...cells)
    this.updateAriaSelected(row)
  }

  private showMissing(row: HTMLElement): void {
    this.#recordsByRow.delete(row)
    const text = kestoNls.grid.gone
    row.replaceChildren(make('div', 'gone', { role: 'gridcell', textContent: text }))
    this.updateAriaSelected(row)
  }

  protected updateAriaSelected(row: HTMLElement): void {
    const record = this.#recordsByRow.get(row)
    const isSelected = !!record && this.isSelected(record)
    row.ariaSelected = String(isSelected)
  }

  // Loading

  /** Requests missing rows in view, and then the next ones in the direction of scrolling. */
  private requestMissingRows(isIdle = false): void {
    clearTimeout(this.#cancelTimer)
    this.updateNotice()
    const { from, to } = this.layout.getVisibleRange()
    if (!this.#store || to < from) return
    const isUpwards = this.layout.position < this.#previousPosition
    this.#previousPosition = this.layout.position
    const nearby = this.layout.getVisibleRange(to - from + 1)
    const page = isUpwards
      ? (this.pages.findMissing(to, from) ?? this.pages.findMissing(from, nearby.from))
      : (this.pages.findMissing(from, to) ?? this.pages.findMissing(to, nearby.to))
    if (page === undefined || page === this.#requestedPage) return
    if (this.#requestedPage === undefined) this.loadPage(page)
    else if (this.#requestedPage < this.pages.pageOf(from) || this.#requestedPage > this.pages.pageOf(to)) {
      // While the user scrolls, wait for the response. If every request were canceled, no rows would appear at all.
      if (isIdle) this.loadPage(page)
      else this.#cancelTimer = window.setTimeout(() => this.requestMissingRows(true), cancelDelay)
    }
  }

  private createRange(start: number, count: number, signal: AbortSignal): RowRange {
    return { start, count, sort: this.#order ? [this.#order] : [], signal }
  }

  private loadPage(page: number): void {
    const store = this.#store
    if (!store) return
    this.#requestedPage = page
    const pages = this.pages
    const request = async (signal: AbortSignal) => {
      const response = store.query(this.#query, this.createRange(page * pages.size, pages.size, signal))
      return Promise.all([response, response.total])
    }
    void this.load(request, ([rows, total]) => this.handlePage(page, rows, total), this.#notice)
    this.updateNotice()
  }

  private handlePage(page: number, rows: Row[], total: number): void {
    const isFirst = !this.rows.size
    this.#requestedPage = undefined
    if (this.pages.isEmpty)
      for (const column of this.#columns) column.firstValues = rows.map((row) => valueIn(column, row))
    this.pages.add(page, rows)
    this.layout.count = total
    this.#table.ariaRowCount = String(total + 1)
    this.body.style.blockSize = `${this.layout.height}px`
    this.attached('emptyNode').hidden = total > 0
    if (this.tabStop >= total) this.tabStop = 0
    this.render()
    if (isFirst && total) this.fitNewColumns()
    this.onRowsLoaded()
  }

  /** The IDs of a range of rows, even if these haven't loaded. */
  protected loadIds(from: number, to: number, onLoad: (ids: RowId[]) => void): void {
    const store = this.#store!
    const records = Array.from({ length: to - from + 1 }, (_, step) => this.pages.at(from + step))
    if (records.every((record) => record !== undefined)) {
      onLoad(records.flatMap((record) => (record ? store.getIdentity(record) : [])))
      return
    }
    const request = async (signal: AbortSignal) => {
      const range = this.createRange(from, to - from + 1, signal)
      if (store.queryIds) return store.queryIds(this.#query, range)
      return (await store.query(this.#query, range)).map((row) => store.getIdentity(row))
    }
    const handleIds = (ids: RowId[]) => {
      this.cancelLoadingIds()
      onLoad(ids)
    }
    this.#idsNotice.hidden = false
    void this.load(request, handleIds, this.#idsNotice)
  }

  protected cancelLoadingIds(): void {
    this.stopLoading(this.#idsNotice)
    this.#idsNotice.hidden = true
  }

  /** Shows the loading or error message in place of the missing rows. */
  private updateNotice(): void {
    const { rowHeight, viewHeight, count } = this.layout
    let [top, bottom] = [0, viewHeight]
    if (this.#requestedPage !== undefined && count) {
      const first = this.#requestedPage * this.pages.size
      const last = Math.min(count, first + this.pages.size) - 1
      top = Math.max(0, this.layout.topOf(first) - this.layout.position)
      bottom = Math.min(viewHeight, this.layout.topOf(last) + rowHeight - this.layout.position)
    }
    this.#notice.hidden = this.#requestedPage === undefined || bottom <= top
    Object.assign(this.#notice.style, {
      insetBlockEnd: `${viewHeight - bottom}px`,
      blockSize: `${bottom - top}px`,
    })
  }

  // Navigation

  /** Until new rows have loaded, the user sees the old ones, so that actions apply to those. */
  protected recordAt(index: number): Row | null | undefined {
    const row = this.rows.get(index)
    const record = this.pages.at(index)
    return record === undefined && row ? this.#recordsByRow.get(row) : record
  }

  protected goTo(index: number): void {
    this.setTabStop(index)
    this.#scroller.scrollTop = this.layout.positionFor(index)
    this.render()
    this.rows.get(index)?.focus({ preventScroll: true })
  }

  protected setTabStop(index: number): void {
    const previous = this.rows.get(this.tabStop)
    if (previous) previous.tabIndex = -1
    this.tabStop = index
    const row = this.rows.get(index)
    if (row) row.tabIndex = 0
  }

  protected goToTop(): void {
    this.#scroller.scrollTop = 0
    this.layout.position = 0
    this.tabStop = 0
  }
}

/** A tooltip shows the whole text of a cell that cuts it off. */
function showFullText(cell: HTMLElement): void {
  if (!cell.classList.contains('cell')) return
  const text = (cell.textContent ?? '').replaceAll(newLine, '\n')
  if (cell.scrollWidth > cell.clientWidth || text.includes('\n')) cell.title = text
}
