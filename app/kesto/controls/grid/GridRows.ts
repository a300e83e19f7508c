import Control from 'toolkit/Control'
import make from 'toolkit/make'
import ColumnChooser from './ColumnChooser'
import { fillCell, fittingWidth, type GridColumn, newLine, valueIn } from './GridColumn'
import GridHead from './GridHead'
import type { GridStore, Row, RowId, RowOrder, RowRange } from './GridStore'
import RowPages from './RowPages'
import RowSpace from './RowSpace'

export interface GridEvents {
  /** The user changed the selection. */
  select: [ids: RowId[]]
  /** The user opened a row with Enter or a double click. */
  open: [id: RowId]
  /** The user sorted, moved, hid, or resized columns. */
  'columns-change': []
}

/** The number of rows to request together if the store has no `batchCount`. */
const usualPage = 100
/** Extra rows above and below those in view. */
const spare = 8
/** Milliseconds without scrolling before a request for rows that are out of view is canceled. */
const rest = 100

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
  #asked: number | undefined
  #resting = 0
  /** The previous scroll position. Rows in the direction of scrolling load first. */
  #former = 0
  #chooser?: ColumnChooser
  #watch?: { remove(): void }
  #shown = new WeakMap<HTMLElement, Row>()
  #head = this.own(new GridHead())
  #scroller = this.attached('scroller')
  #table = this.attached('tableNode')
  #notice = this.attached('noticeNode')
  /** Separate from `#notice`, so that rows can load while the IDs of many more are loading. */
  #ids = this.attached('idsNode')
  protected body = this.attached('bodyNode')
  protected pages = new RowPages(usualPage)
  protected space = new RowSpace()
  protected rows = new Map<number, HTMLElement>()
  /** The index of the only row that Tab stops at. */
  protected stop = 0

  constructor(label: string, empty: string, node?: HTMLElement | null) {
    super({ template, baseClass: 'kesto-grid' }, node)
    this.#table.ariaLabel = label
    this.attached('emptyNode').textContent = empty
    this.#head.placeAt(this.attached('headNode'))
    this.#head.on('sort', (column) => this.sortBy(column))
    this.#head.on('resize', () => this.setWidths(true))
    this.#head.on('fit', (column) => this.fit(column))
    this.#head.on('move', (column, to) => this.move(column, to))
    this.listen(this.#scroller, 'scroll', () => this.render(), { passive: true })
    this.listen(this.body, 'pointerover', ({ target }) => tellWhole(target as HTMLElement))
    this.watchSize(() => this.resize(), this.#scroller)
    this.own({ remove: () => clearTimeout(this.#resting) })
    this.own({ remove: () => this.#watch?.remove() })
    this.own({ remove: () => this.#chooser?.destroy() })
  }

  protected abstract isSelected(record: Row): boolean

  /** Called when more rows have loaded. */
  protected onRead(): void {}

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
    this.#watch?.remove()
    this.#store = store
    this.#query = undefined
    this.#watch = store?.on?.('change', () => this.refresh())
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
    return this.space.count
  }

  /** Loads the rows in view again. */
  refresh(): void {
    this.forgetIds()
    this.pages = new RowPages(this.#store?.batchCount ?? usualPage)
    this.#asked = undefined
    this.read(this.pages.pageOf(this.space.inView().from))
  }

  /** Opens the list of columns to show, next to an element, or closes it if it is open. */
  toggleColumns(around: HTMLElement = this.attached('headNode')): void {
    if (this.#chooser?.isOpen) this.#chooser.close()
    else {
      this.#chooser?.destroy()
      this.#chooser = new ColumnChooser(this.#columns, () => this.changeColumns())
      this.#chooser.open(around)
    }
  }

  override resize(): void {
    const { clientHeight } = this.#scroller
    if (!clientHeight) return
    // The grid is visible now, so that texts can be measured.
    if (!this.space.view) this.fitNew()
    this.space.rowHeight = Number.parseFloat(getComputedStyle(this.body).minBlockSize) || 30
    this.space.view = Math.max(0, clientHeight - this.#head.domNode.offsetHeight)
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
    this.fitNew()
    for (const row of this.rows.values()) {
      const record = this.#shown.get(row)
      if (record) this.fill(row, record)
    }
    this.render()
  }

  private move(column: GridColumn, to: number): void {
    const target = this.visibleColumns[to]!
    const at = this.#columns.indexOf(target)
    this.#columns.splice(this.#columns.indexOf(column), 1)
    this.#columns.splice(at, 0, column)
    this.changeColumns()
  }

  private sortBy({ field }: GridColumn): void {
    const isAgain = this.#order?.attribute === field
    this.#order = { attribute: field, descending: isAgain && !this.#order!.descending }
    this.#head.show(this.visibleColumns, this.#order)
    this.goToTop()
    this.refresh()
    this.emit('columns-change')
  }

  /** Columns without a width fit the rows that are shown first. */
  private fitNew(): void {
    const rows = this.shownRecords
    const isReady = rows.length > 0
    const widths = this.visibleColumns.map((column) => column.width ?? this.widthFor(column, rows))
    if (isReady) for (const [index, column] of this.visibleColumns.entries()) column.width = widths[index]
    this.setWidths(false, widths)
  }

  private fit(column: GridColumn): void {
    column.width = this.widthFor(column, this.shownRecords)
    this.setWidths(true)
  }

  private get shownRecords(): Row[] {
    return [...this.rows.values()].map((row) => this.#shown.get(row)).filter((record) => record !== undefined)
  }

  private widthFor(column: GridColumn, rows: Row[]): number {
    return fittingWidth(column, rows, getComputedStyle(this.#head.domNode).font)
  }

  private setWidths(isChange: boolean, widths = this.visibleColumns.map(({ width = 0 }) => width)): void {
    this.#table.style.setProperty('--columns', widths.map((width) => `${width}px`).join(' '))
    if (isChange) this.emit('columns-change')
  }

  // Rows

  /** Adds the rows in view to the page, and removes those that are out of view. */
  private render(): void {
    const space = this.space
    space.position = this.#scroller.scrollTop
    const { from, to } = space.inView(spare)
    // The row with the focus stays, however far away it is.
    const isWanted = (index: number) => (index >= from && index <= to) || index === this.stop
    for (const [index, row] of this.rows) {
      if (isWanted(index) && index < space.count) continue
      row.remove()
      this.rows.delete(index)
    }
    let next: HTMLElement | null = null
    for (const index of this.indexesFrom(from, to).reverse()) next = this.place(index, next)
    this.want()
  }

  private indexesFrom(from: number, to: number): number[] {
    const indexes = Array.from({ length: Math.max(0, to - from + 1) }, (_, step) => from + step)
    const stop = Math.min(this.stop, this.space.count - 1)
    if (stop >= 0 && stop < from) indexes.unshift(stop)
    else if (stop > to) indexes.push(stop)
    return indexes
  }

  /** Inserts rows in order, because screen readers and text selections follow the DOM. */
  private place(index: number, next: HTMLElement | null): HTMLElement {
    let row = this.rows.get(index)
    if (!row) {
      row = make('div', 'row', { role: 'row', ariaRowIndex: String(index + 2), tabIndex: -1 })
      row.classList.toggle('even', index % 2 === 1)
      if (index === this.stop) row.tabIndex = 0
      this.rows.set(index, row)
      this.body.insertBefore(row, next)
    }
    row.style.top = `${this.space.topOf(index)}px`
    const record = this.pages.at(index)
    if (record && this.#shown.get(row) !== record) this.fill(row, record)
    else if (record === null) this.tellGone(row)
    return row
  }

  private fill(row: HTMLElement, record: Row): void {
    this.#shown.set(row, record)
    const cells = this.visibleColumns.map((column) => {
      const cell = make('div', `cell ${column.align ?? ''} ${column.className ?? ''}`, { role: 'gridcell' })
      fillCell(cell, column, record)
      return cell
    })
    row.replaceChildren(make('span', 'check', { ariaHidden: 'true' }), ...cells)
    this.mark(row)
  }

  private tellGone(row: HTMLElement): void {
    this.#shown.delete(row)
    const text = kestoNls.grid.gone
    row.replaceChildren(make('div', 'gone', { role: 'gridcell', textContent: text }))
    this.mark(row)
  }

  protected mark(row: HTMLElement): void {
    const record = this.#shown.get(row)
    const isSelected = !!record && this.isSelected(record)
    row.ariaSelected = String(isSelected)
  }

  // Loading

  /** Requests missing rows in view, and then the next ones in the direction of scrolling. */
  private want(isAtRest = false): void {
    clearTimeout(this.#resting)
    this.placeNotice()
    const { from, to } = this.space.inView()
    if (!this.#store || to < from) return
    const isUpwards = this.space.position < this.#former
    this.#former = this.space.position
    const ahead = this.space.inView(to - from + 1)
    const page = isUpwards
      ? (this.pages.missing(to, from) ?? this.pages.missing(from, ahead.from))
      : (this.pages.missing(from, to) ?? this.pages.missing(to, ahead.to))
    if (page === undefined || page === this.#asked) return
    if (this.#asked === undefined) this.read(page)
    else if (this.#asked < this.pages.pageOf(from) || this.#asked > this.pages.pageOf(to)) {
      // While the user scrolls, wait for the response. If every request were canceled, no rows would appear at all.
      if (isAtRest) this.read(page)
      else this.#resting = window.setTimeout(() => this.want(true), rest)
    }
  }

  private range(start: number, count: number, signal: AbortSignal): RowRange {
    return { start, count, sort: this.#order ? [this.#order] : [], signal }
  }

  private read(page: number): void {
    const store = this.#store
    if (!store) return
    this.#asked = page
    const pages = this.pages
    const ask = async (signal: AbortSignal) => {
      const answer = store.query(this.#query, this.range(page * pages.size, pages.size, signal))
      return Promise.all([answer, answer.total])
    }
    void this.load(ask, ([rows, total]) => this.take(page, rows, total), this.#notice)
    this.placeNotice()
  }

  private take(page: number, rows: Row[], total: number): void {
    const isFirst = !this.rows.size
    this.#asked = undefined
    if (this.pages.isEmpty)
      for (const column of this.#columns) column.first = rows.map((row) => valueIn(column, row))
    this.pages.take(page, rows)
    this.space.count = total
    this.#table.ariaRowCount = String(total + 1)
    this.body.style.blockSize = `${this.space.height}px`
    this.attached('emptyNode').hidden = total > 0
    if (this.stop >= total) this.stop = 0
    this.render()
    if (isFirst && total) this.fitNew()
    this.onRead()
  }

  /** The IDs of a range of rows, even if these haven't loaded. */
  protected readIds(from: number, to: number, take: (ids: RowId[]) => void): void {
    const store = this.#store!
    const records = Array.from({ length: to - from + 1 }, (_, step) => this.pages.at(from + step))
    if (records.every((record) => record !== undefined)) {
      take(records.flatMap((record) => (record ? store.getIdentity(record) : [])))
      return
    }
    const ask = async (signal: AbortSignal) => {
      const range = this.range(from, to - from + 1, signal)
      if (store.queryIds) return store.queryIds(this.#query, range)
      return (await store.query(this.#query, range)).map((row) => store.getIdentity(row))
    }
    const show = (ids: RowId[]) => {
      this.forgetIds()
      take(ids)
    }
    this.#ids.hidden = false
    void this.load(ask, show, this.#ids)
  }

  protected forgetIds(): void {
    this.stopLoading(this.#ids)
    this.#ids.hidden = true
  }

  /** Shows the loading or error message in place of the missing rows. */
  private placeNotice(): void {
    const { rowHeight, view, count } = this.space
    let [top, bottom] = [0, view]
    if (this.#asked !== undefined && count) {
      const first = this.#asked * this.pages.size
      const last = Math.min(count, first + this.pages.size) - 1
      top = Math.max(0, this.space.topOf(first) - this.space.position)
      bottom = Math.min(view, this.space.topOf(last) + rowHeight - this.space.position)
    }
    this.#notice.hidden = this.#asked === undefined || bottom <= top
    Object.assign(this.#notice.style, { insetBlockEnd: `${view - bottom}px`, blockSize: `${bottom - top}px` })
  }

  // Navigation

  /** Until new rows have loaded, the user sees the old ones, so that actions apply to those. */
  protected recordAt(index: number): Row | null | undefined {
    const row = this.rows.get(index)
    const record = this.pages.at(index)
    return record === undefined && row ? this.#shown.get(row) : record
  }

  protected goTo(index: number): void {
    this.moveStop(index)
    this.#scroller.scrollTop = this.space.positionFor(index)
    this.render()
    this.rows.get(index)?.focus({ preventScroll: true })
  }

  protected moveStop(to: number): void {
    const former = this.rows.get(this.stop)
    if (former) former.tabIndex = -1
    this.stop = to
    const row = this.rows.get(to)
    if (row) row.tabIndex = 0
  }

  protected goToTop(): void {
    this.#scroller.scrollTop = 0
    this.space.position = 0
    this.stop = 0
  }
}

/** A tooltip shows the whole text of a cell that cuts it off. */
function tellWhole(cell: HTMLElement): void {
  if (!cell.classList.contains('cell')) return
  const text = (cell.textContent ?? '').replaceAll(newLine, '\n')
  if (cell.scrollWidth > cell.clientWidth || text.includes('\n')) cell.title = text
}
