import letterOf from 'toolkit/letterOf'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import type { GridColumn } from './grid/GridColumn'
import GridRows from './grid/GridRows'
import type { GridStore, Row, RowId } from './grid/GridStore'
import './css/grid.css'

export type { GridColumn } from './grid/GridColumn'
export type { GridStore, Row, RowId, RowOrder, RowRange, RowResponse } from './grid/GridStore'

export interface GridOptions extends WidgetOptions {
  /** What the rows are, for screen readers. */
  label: string
  columns?: GridColumn[]
  store?: GridStore
  /** The text of a grid without rows. */
  empty?: string
}

/** How a click or key changes the selection. By default, it selects only that row. */
interface SelectionMode {
  adds?: boolean
  isRange?: boolean
}

/** Pixels that the pointer may move during a click. A longer drag selects text. */
const clickTolerance = 4

/**
 * The table for any number of records, from a service, a file, or the page. A click selects a row. Ctrl, the space bar,
 * or the check box on touch screens adds a row, and Shift selects a range. The selection is stored by ID, and can
 * include rows that haven't loaded yet.
 */
export default class Grid extends GridRows {
  #selected = new Set<RowId>()
  /** The index of the row where a Shift selection begins. */
  #anchor = 0
  /** Selects a row that hasn't loaded yet, as soon as it has. */
  #pendingSelection: (() => void) | undefined
  #pressPoint = { x: 0, y: 0 }

  constructor({ label, columns, store, empty = '', ...options }: GridOptions, node?: HTMLElement | null) {
    super(label, empty, node)
    applyWidgetOptions(this, options)
    const { body } = this
    this.listen(body, 'pointerdown', ({ clientX: x, clientY: y }) => (this.#pressPoint = { x, y }))
    // Shift selects rows here, and a double click opens one. Neither should select text.
    this.listen(body, 'mousedown', (event) => (event.shiftKey || event.detail > 1) && event.preventDefault())
    this.listen(body, 'click', (event) => this.handleClick(event))
    this.listen(body, 'dblclick', ({ target }) => this.open(this.indexOf(target)))
    this.listen(body, 'keydown', (event) => this.handleKey(event))
    this.listen(body, 'copy', copyCells)
    if (columns) this.columns = columns
    if (store) this.store = store
  }

  get selected(): RowId[] {
    return [...this.#selected]
  }

  /** Selects rows without firing an event. */
  set selected(ids: Iterable<RowId>) {
    this.#selected = new Set(ids)
    for (const row of this.rows.values()) this.updateAriaSelected(row)
  }

  protected isSelected(record: Row): boolean {
    return this.#selected.has(this.store!.getIdentity(record))
  }

  override refresh(): void {
    this.#pendingSelection = undefined
    super.refresh()
  }

  protected override onRowsLoaded(): void {
    this.#pendingSelection?.()
  }

  protected override goToTop(): void {
    this.#anchor = 0
    super.goToTop()
  }

  private indexOf(target: EventTarget | null): number {
    const row = (target as Element).closest<HTMLElement>('.row')
    return row ? Number(row.ariaRowIndex) - 2 : -1
  }

  private handleClick(event: MouseEvent): void {
    const { x, y } = this.#pressPoint
    const isDrag = event.detail > 0 && Math.hypot(event.clientX - x, event.clientY - y) > clickTolerance
    const target = event.target as Element
    const index = this.indexOf(target)
    if (index < 0 || isDrag || event.detail > 1 || target.closest('a')) return
    const adds = event.ctrlKey || event.metaKey || target.classList.contains('check')
    this.setTabStop(index)
    this.selectRow(index, { adds, isRange: event.shiftKey })
  }

  private open(index: number): void {
    const record = this.recordAt(index)
    if (record) this.emit('open', this.store!.getIdentity(record))
  }

  private selectRow(index: number, { adds, isRange }: SelectionMode): void {
    this.#pendingSelection = undefined
    this.cancelLoadingIds()
    if (isRange) {
      this.selectRange(Math.min(this.#anchor, index), Math.max(this.#anchor, index), adds)
      return
    }
    const record = this.recordAt(index)
    if (record === undefined) this.#pendingSelection = () => this.selectRow(index, { adds })
    if (!record) return
    this.#anchor = index
    const id = this.store!.getIdentity(record)
    const ids = new Set(adds ? this.#selected : [])
    if (!(adds && ids.delete(id))) ids.add(id)
    this.setSelection(ids)
  }

  private selectRange(from: number, to: number, adds = false): void {
    this.loadIds(from, to, (ids) => this.setSelection(adds ? [...this.#selected, ...ids] : ids))
  }

  private setSelection(ids: Iterable<RowId>): void {
    this.selected = ids
    this.emit('select', this.selected)
  }

  private handleKey(event: KeyboardEvent): void {
    const { key, target, shiftKey: isRange } = event
    const focusedIndex = this.indexOf(target)
    // Controls inside a row handle their own keys.
    if (focusedIndex < 0 || target !== this.rows.get(focusedIndex) || event.altKey) return
    const last = this.layout.count - 1
    const pageSize = Math.max(1, Math.floor(this.layout.viewHeight / this.layout.rowHeight) - 1)
    const targetIndexes: Record<string, number> = {
      ArrowDown: focusedIndex + 1,
      ArrowUp: focusedIndex - 1,
      PageDown: focusedIndex + pageSize,
      PageUp: focusedIndex - pageSize,
      Home: 0,
      End: last,
    }
    const nextIndex = targetIndexes[key]
    const isCommand = event.ctrlKey || event.metaKey
    if (nextIndex !== undefined) {
      const index = Math.max(0, Math.min(last, nextIndex))
      this.goTo(index)
      if (isRange || !isCommand) this.selectRow(index, { isRange })
    } else if (key === 'Enter') this.open(focusedIndex)
    else if (key === ' ') this.selectRow(focusedIndex, { adds: true, isRange })
    else if (isCommand && letterOf(event) === 'a') this.selectRange(0, last)
    else return
    event.preventDefault()
  }
}

/** Copies cells as a table, for spreadsheets and documents. By default, browsers put each cell on its own line. */
function copyCells(event: ClipboardEvent): void {
  const selection = getSelection()
  // Firefox can select several ranges with Ctrl, and copies them all by itself.
  if (selection?.rangeCount !== 1 || selection.isCollapsed) return
  const cells = [...selection.getRangeAt(0).cloneContents().querySelectorAll('.cell')]
  // A selection of one value often begins or ends in the next cell.
  if (cells.filter(({ textContent }) => textContent).length < 2) return
  while (!cells.at(-1)!.textContent) cells.pop()
  const hasPrevious = (cell: Element) => cell.previousElementSibling?.classList.contains('cell')
  const textOf = (cell: Element) => cell.textContent!.replaceAll('\t', ' ')
  const text = cells.map((cell) => (hasPrevious(cell) ? '\t' : '\n') + textOf(cell)).join('')
  const markup = cells.map((cell) => `${hasPrevious(cell) ? '' : '<tr>'}<td>${cell.innerHTML}</td>`).join('')
  event.clipboardData?.setData('text/plain', text.slice(1))
  event.clipboardData?.setData('text/html', `<table>${markup}</table>`)
  event.preventDefault()
}
