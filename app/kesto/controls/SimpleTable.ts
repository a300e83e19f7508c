import Control from 'toolkit/Control'
import { sanitizeHTML, stripHTML } from 'toolkit/html'
import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import { getRandomString } from '../utils/texts'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import CheckBox from './CheckBox'
import { getCheckBox, readCell, setCheckBox, toText } from './simpleTable/cells'
import editInPlace from './simpleTable/editInPlace'
import type { Action, RowData, SimpleTableField, SimpleTableRowResult } from './simpleTable/fields'
import HeaderCheckBoxes from './simpleTable/HeaderCheckBoxes'
import RowList from './simpleTable/RowList'
import { classesOf, createTemplateRow } from './simpleTable/templateRow'
import UniqueTexts from './simpleTable/UniqueTexts'
import './css/simpleTable.css'

export type { RowData, SimpleTableField, SimpleTableRowResult } from './simpleTable/fields'

export interface SimpleTableOptions<Entry = unknown> extends WidgetOptions {
  fields?: SimpleTableField[] | null
  /** Returns the values of an entry's cells. */
  toRow?: (entry: Entry) => RowData
  /** False: a click doesn't select a row. */
  selectable?: boolean
  /** False: the table fills the height of its container, and the rows scroll. */
  autoHeight?: boolean
}

type Row = HTMLTableRowElement
type Cell = HTMLTableCellElement

/** Each event passes the row's element. */
interface Events {
  'row-click': Row
  'row-dblclick': Row
  'row-select': Row
  'row-add': Row
  'row-edit': Row
  'row-delete': Row
  'row-up': Row
  'row-down': Row
  'actions-edit': Row
}

const template = `
<div>
  <div class="simple-table-scroller">
    <table role="table" data-attach-point="tableNode">
      <thead role="rowgroup"><tr role="row" data-attach-point="headNode"></tr></thead>
      <tbody role="rowgroup" class="simple-table-body"></tbody>
    </table>
  </div>
</div>`

/**
 * The framework's editable table. A row is identified by its element. Owners can set their own properties on it, which
 * move with the row. The table can also store an entry for each row, and get the values of the cells from `toRow`. Then
 * `setValue` takes a list of entries, and `getValue` returns it as the user ordered and edited it.
 */
export default class SimpleTable<Entry = unknown> extends Control<Events> {
  static REPEATING_ERROR = 'REPEATING_ERROR'

  declaredClass = 'kesto.controls.SimpleTable'
  fields: SimpleTableField[] | null
  selectable: boolean
  autoHeight: boolean
  selectedRow: Row | null = null
  #table = this.attached<HTMLTableElement>('tableNode')
  #rows = new RowList(this.#table)
  #templateRow?: Row
  #rowCount = 0
  #radioNamePrefix = `kesto_table_${getRandomString()}`
  #uniqueTexts = new Map<SimpleTableField, UniqueTexts>()
  #headerBoxes = new HeaderCheckBoxes(this.#rows)
  #toRow: (entry: Entry) => RowData
  #entries = new WeakMap<Row, Entry>()
  #markedEnds: { first: Row | null; last: Row | null } = { first: null, last: null }
  #isMarkingScheduled = false
  /** The only row that Tab stops at. Arrow keys move on from there. */
  #tabStop: Row | null = null

  constructor(options: SimpleTableOptions<Entry> = {}, node?: HTMLElement | string | null) {
    super({ template, baseClass: 'kesto-simple-table' }, node)
    applyWidgetOptions(this, options)
    this.#toRow = options.toRow ?? ((entry) => entry as RowData)
    this.selectable = options.selectable ?? true
    this.autoHeight = options.autoHeight ?? true
    this.domNode.classList.toggle('fills-height', !this.autoHeight)
    this.domNode.classList.toggle('selectable', this.selectable)
    this.fields = options.fields?.length ? options.fields : null
    if (this.fields) this.addColumns(this.fields)
    this.listen(this.#table, 'click', (event) => this.handleClick(event))
    this.listen(this.#table, 'dblclick', (event) => this.handleDoubleClick(event))
    this.listen(this.#table, 'keydown', (event) => this.handleKey(event))
    this.own(
      editInPlace(this.#table, (cell, text) => {
        const row = cell.parentElement as Row
        const field = this.fields![cell.cellIndex]!
        if (!this.#uniqueTexts.get(field)?.has(text, row)) this.setText(row, cell, field, text)
      }),
    )
  }

  /** Adds a row at the end, or before the one at `position`. With `isSilent`, the caller has to call `updateUI`. */
  addRow(data: RowData, position?: number | null, isSilent = false): SimpleTableRowResult {
    this.#rowCount++
    const { fields } = this
    if (!fields || !this.#templateRow || !isRecord(data)) return createFailure()
    const repeated = this.findRepeatedFields(data)
    if (repeated.length) return createFailure(repeated)

    const row = this.#templateRow.cloneNode(true) as Row
    row.setAttribute('rowId', `row${this.#rowCount}`)
    for (const [index, field] of fields.entries())
      this.fillCell(row, row.cells[index]!, field, data[field.name])
    const next = typeof position === 'number' && !isSilent ? this.#rows.at(position) : null
    if (next) next.before(row)
    else this.#rows.append(row)
    if (!isSilent) {
      this.updateStripes(row)
      this.scheduleMarkEnds()
    }
    this.emit('row-add', row)
    return createSuccess(row)
  }

  /** Changes the cells that `data` has values for. */
  editRow(row: Row, data: RowData): SimpleTableRowResult {
    const { fields } = this
    if (!fields || !isRecord(data) || !this.#rows.has(row)) return createFailure()
    const repeated = this.findRepeatedFields(data, row)
    if (repeated.length) return createFailure(repeated)
    for (const [index, field] of fields.entries()) {
      if (!Object.hasOwn(data, field.name)) continue
      const cell = row.cells[index]!
      const value = data[field.name]
      if (field.type === 'text') this.setText(row, cell, field, toText(value))
      else if (field.type === 'radio') cell.querySelector('input')!.checked = value === true
      else if (field.type === 'checkbox') setCheckBox(getCheckBox(cell)!, value)
      else if (field.type === 'extension') field.setValue?.(cell, value)
    }
    this.emit('row-edit', row)
    return createSuccess(row)
  }

  /** Adds a row for an entry, or assigns it to an existing row. Fails if a text that must be unique already exists. */
  putEntry(entry: Entry, row?: Row | null): SimpleTableRowResult {
    const data = this.#toRow(entry)
    const result = row ? this.editRow(row, data) : this.addRow(data)
    if (result.tr) this.#entries.set(result.tr, entry)
    return result
  }

  /** The earlier name of `putEntry`, which copies of our widgets may still use. */
  keep(entry: Entry, row?: Row | null): SimpleTableRowResult {
    return this.putEntry(entry, row)
  }

  entryOf(row: Row): Entry | undefined {
    return this.#entries.get(row)
  }

  getValue(): Entry[] {
    return this.getRows().flatMap((row) => (this.#entries.has(row) ? [this.#entries.get(row)!] : []))
  }

  setValue(entries: Entry[] | undefined): void {
    this.clear()
    for (const entry of entries ?? []) this.putEntry(entry)
  }

  getRowData(row?: Row | null): RowData | null {
    if (!row) return null
    const columns = [...(this.fields ?? []).entries()].filter(([, field]) => field.type !== 'actions')
    return Object.fromEntries(
      columns.map(([index, field]) => [field.name, readCell(row.cells[index]!, field)]),
    )
  }

  getData(): RowData[] {
    return this.getRows().map((row) => this.getRowData(row)!)
  }

  getRows(): Row[] {
    return this.#rows.all()
  }

  /** The data of all rows with this value in this field, except one. */
  getRowDataArrayByFieldValue(name: string, value: unknown, except?: Row | null): RowData[] {
    const index = this.fields?.findIndex((field) => field.name === name) ?? -1
    if (index < 0) return []
    const field = this.fields![index]!
    return this.getRows()
      .filter((row) => row !== except && readCell(row.cells[index]!, field) === value)
      .map((row) => this.getRowData(row)!)
  }

  clear(): void {
    this.#rows.clear()
    for (const texts of this.#uniqueTexts.values()) texts.clear()
    this.selectedRow = null
    this.updateUI()
    this.#headerBoxes.update()
  }

  selectRow(row: Row): void {
    if (!this.selectable || !this.#rows.has(row)) return
    this.setSelectedRow(row)
    this.emit('row-select', row)
  }

  deleteRow(row: Row): void {
    if (!this.#rows.has(row)) return
    const next = this.#rows.next(row) ?? this.#rows.previous(row)
    const hadFocus = row.contains(document.activeElement)
    for (const [field, texts] of this.#uniqueTexts)
      texts.remove(row, toText(this.getRowData(row)![field.name]))
    this.#rows.remove(row)
    if (this.selectedRow === row) this.selectedRow = null
    this.updateUI()
    this.#headerBoxes.update()
    if (hadFocus) next?.focus()
    this.emit('row-delete', row)
  }

  /** Updates the stripes, and marks the first and last rows. */
  updateUI(): void {
    this.updateStripes(this.#rows.first)
    this.markEnds()
  }

  // Owners can replace these to prevent a row from being moved, edited, or deleted.
  onBeforeRowUp(_row: Row): boolean {
    return true
  }

  onBeforeRowDown(_row: Row): boolean {
    return true
  }

  onBeforeRowEdit(_row: Row): boolean {
    return true
  }

  onBeforeRowDelete(_row: Row): boolean {
    return true
  }

  private addColumns(fields: SimpleTableField[]): void {
    for (const field of fields) {
      if (field.type === 'actions') field.name = 'actions'
      this.attached('headNode').append(this.makeHeading(field))
      if (field.type === 'text' && field.unique === true) this.#uniqueTexts.set(field, new UniqueTexts())
    }
    this.#table.style.setProperty('--columns', toTracks(fields))
    this.#templateRow = createTemplateRow(fields)
  }

  private makeHeading(field: SimpleTableField): HTMLElement {
    const cell = make('th', `simple-table-field ${classesOf(field)}`)
    cell.setAttribute('role', 'columnheader')
    if (field.hidden) cell.ariaHidden = 'true'
    cell.title = stripHTML(field.title)
    const title = make('div', 'simple-table-field-div')
    cell.append(title)
    if (field.type !== 'checkbox') showMarkup(title, field.title)
    else {
      const box = this.own(new CheckBox({ label: sanitizeHTML(field.title || '\u00a0') }))
      box.placeAt(title)
      this.#headerBoxes.add(field, box, this.fields!.indexOf(field))
      this.listen(title, 'click', (event) => {
        if (event.target !== title) this.#headerBoxes.applyToColumn(field)
      })
    }
    return cell
  }

  private fillCell(row: Row, cell: Cell, field: SimpleTableField, value: unknown): void {
    if (field.type === 'text') this.setText(row, cell, field, toText(value))
    else if (field.type === 'radio') {
      const input = cell.querySelector('input')!
      input.name = this.#radioNamePrefix + (field.radio === 'row' ? this.#rowCount : field.name)
      input.checked = value === true
    } else if (field.type === 'checkbox') this.addCheckBox(row, cell, field, value)
    else if (field.type === 'extension') {
      field.create?.(cell)
      field.setValue?.(cell, value)
    }
  }

  private setText(row: Row, cell: Cell, field: SimpleTableField, text: string): void {
    const node = cell.firstElementChild as HTMLElement
    this.#uniqueTexts.get(field)?.set(row, text, node.textContent!)
    node.textContent = text
    if (text) cell.title = text
    else cell.removeAttribute('title')
  }

  private addCheckBox(row: Row, cell: Cell, field: SimpleTableField, value: unknown): void {
    const box = new CheckBox({
      checked: value === true,
      status: value !== null,
      onChange: () => {
        this.#headerBoxes.update(field)
        if (field.onChange) setTimeout(() => this.destroyed || field.onChange?.(row, box), 200)
      },
    })
    box.boxNode.ariaLabel = (this.attached('headNode').children[cell.cellIndex] as HTMLElement).title
    box.on('status-change', () => this.#headerBoxes.update(field))
    cell.append(box.domNode)
    this.#headerBoxes.update(field)
  }

  private findRepeatedFields(data: RowData, except?: Row): SimpleTableField[] {
    return [...this.#uniqueTexts]
      .filter(([{ name }, texts]) => Object.hasOwn(data, name) && texts.has(toText(data[name]), except))
      .map(([field]) => field)
  }

  /** Updates the stripes from a row on. Those before it haven't changed. */
  private updateStripes(from: Row | null): void {
    let isOdd = !(from && this.#rows.previous(from)?.classList.contains('odd'))
    for (let row = from; row; row = this.#rows.next(row), isOdd = !isOdd) {
      row.classList.remove(isOdd ? 'even' : 'odd')
      row.classList.add(isOdd ? 'odd' : 'even')
    }
  }

  /** If several rows are added together, marks the first and last rows only once, and not after each of them. */
  private scheduleMarkEnds(): void {
    if (this.#isMarkingScheduled) return
    this.#isMarkingScheduled = true
    queueMicrotask(() => this.markEnds())
  }

  private markEnds(): void {
    this.#isMarkingScheduled = false
    const { first, last } = this.#rows
    if (!this.#rows.has(this.#tabStop)) this.setTabStop(first)
    this.#markedEnds.first = this.moveEndMark('first-row', '.row-up-div', this.#markedEnds.first, first)
    this.#markedEnds.last = this.moveEndMark('last-row', '.row-down-div', this.#markedEnds.last, last)
  }

  /** Marks the first or last row, and disables the button that would move it further. */
  private moveEndMark(
    className: string,
    buttonSelector: string,
    from: Row | null,
    to: Row | null,
  ): Row | null {
    if (from === to) return to
    for (const row of [from, to]) {
      row?.classList.toggle(className, row === to)
      const button = row?.querySelector(buttonSelector)
      button?.classList.toggle('kesto-state-disabled', row === to)
      button?.setAttribute('aria-disabled', String(row === to))
    }
    return to
  }

  private setTabStop(row: Row | null): void {
    if (this.#tabStop) this.#tabStop.tabIndex = -1
    if (row && this.selectable) row.tabIndex = 0
    this.#tabStop = row
  }

  private setSelectedRow(row: Row): void {
    const previous = this.selectedRow
    previous?.classList.remove('kesto-state-active')
    previous?.removeAttribute('aria-current')
    row.classList.add('kesto-state-active')
    row.setAttribute('aria-current', 'true')
    this.selectedRow = row
    this.setTabStop(row)
  }

  private handleClick(event: MouseEvent): void {
    const target = event.target as Element
    const row = target.closest<Row>('.simple-table-row')
    if (!row) return
    const actionButton = target.closest<HTMLElement>('[data-action]')
    if (actionButton) {
      event.stopPropagation()
      if (isSecondClick(event)) return
      actionButton.focus()
      this.runAction(row, actionButton.dataset['action'] as Action)
      // Moving a row removes its button for a moment, which loses the focus. A dialog that has opened keeps the focus.
      if (document.activeElement === document.body && actionButton.isConnected) actionButton.focus()
    } else if (event.detail < 2) this.clickRow(row)
  }

  private clickRow(row: Row): void {
    this.selectRow(row)
    this.emit('row-click', row)
  }

  private handleDoubleClick(event: MouseEvent): void {
    const target = event.target as Element
    const row = target.closest<Row>('.simple-table-row')
    if (row && !target.closest('button, input, .editable-div')) this.emit('row-dblclick', row)
  }

  /** Arrow keys select the previous or next row. */
  private handleKey(event: KeyboardEvent): void {
    const row = event.target as Row
    if (!this.#rows.has(row)) return
    const targetRows: Record<string, Row | null> = {
      ArrowUp: this.#rows.previous(row),
      ArrowDown: this.#rows.next(row),
      Enter: row,
      ' ': row,
    }
    const next = targetRows[event.key]
    if (next === undefined) return
    event.preventDefault()
    next?.focus()
    if (next) this.clickRow(next)
  }

  private runAction(row: Row, action: Action): void {
    if (action === 'up') {
      const neighbor = this.onBeforeRowUp(row) && this.#rows.previous(row)
      if (!neighbor) return
      this.#rows.moveBefore(row, neighbor)
      this.updateUI()
      this.emit('row-up', row)
    } else if (action === 'down') {
      const neighbor = this.onBeforeRowDown(row) && this.#rows.next(row)
      if (!neighbor) return
      this.#rows.moveBefore(neighbor, row)
      this.updateUI()
      this.emit('row-down', row)
    } else if (action === 'edit') {
      if (this.onBeforeRowEdit(row)) this.emit('actions-edit', row)
    } else if (this.onBeforeRowDelete(row)) this.deleteRow(row)
  }
}

function createFailure(repeated?: SimpleTableField[]): SimpleTableRowResult {
  return {
    success: false,
    tr: null,
    errorCode: repeated ? SimpleTable.REPEATING_ERROR : null,
    errorMessage: repeated ? 'repeating data' : null,
    repeatFields: repeated ?? null,
  }
}

function createSuccess(tr: Row): SimpleTableRowResult {
  return { ...createFailure(), success: true, tr }
}

function isRecord(data: unknown): data is RowData {
  return typeof data === 'object' && data !== null
}

/** Columns without a width share the remaining space. If all columns have a width, all grow in proportion. */
function toTracks(fields: SimpleTableField[]): string {
  const widths = fields.map(({ hidden, width = 'auto' }) => (hidden ? 1 : width))
  const hasAutoWidth = widths.includes('auto')
  return widths
    .map((width) => {
      if (width === 'auto') return 'minmax(80px, 1fr)'
      const pixels = typeof width === 'number' ? width : /^([\d.]+)px$/.exec(width)?.[1]
      if (!pixels) return width
      return hasAutoWidth || pixels === 1 ? `${pixels}px` : `minmax(${pixels}px, ${pixels}fr)`
    })
    .join(' ')
}
