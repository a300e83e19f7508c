import Control from 'toolkit/Control'
import letterOf from 'toolkit/letterOf'
import make from 'toolkit/make'
import TypeAhead from 'toolkit/TypeAhead'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import './css/recordList.css'

export interface RecordListOptions<Entry> extends WidgetOptions {
  /** What the list contains, for screen readers. */
  label: string
  /** Returns the content of an entry's row. */
  renderEntry: (entry: Entry) => string | Node | Node[]
  entries?: Entry[]
  /** Whether more than one entry can be selected. */
  multiple?: boolean
  /** The text of a list without entries. */
  empty?: string
}

interface Events<Entry> {
  /** The user changed the selection. */
  select: [selected: Entry[]]
  /** The user opened an entry with Enter or a double click. */
  open: [entry: Entry]
}

/** Rows are grouped in sections of this size, which the browser skips while they are out of view. */
const sectionSize = 50

/**
 * A list to select from. Arrow keys, Home, and End move through it, and letters jump to the next entry that starts with
 * them. With `multiple`, a click or the space bar adds or removes an entry, and Shift selects a range.
 */
export default class RecordList<Entry> extends Control<Events<Entry>> {
  #options: RecordListOptions<Entry>
  #entries: Entry[] = []
  #rows: HTMLElement[] = []
  #selected = new Set<number>()
  /** The index of the only row that Tab stops at. */
  #tabStop = 0
  /** The index of the row where a Shift selection begins. */
  #anchor = 0
  #typeAhead = new TypeAhead()

  constructor(options: RecordListOptions<Entry>, node?: HTMLElement | null) {
    super({ template: '<div role="listbox"></div>', baseClass: 'kesto-record-list' }, node)
    applyWidgetOptions(this, options)
    this.#options = options
    this.domNode.ariaLabel = options.label
    this.domNode.ariaMultiSelectable = String(!!options.multiple)
    this.listen(this.domNode, 'click', (event) => this.handleClick(event))
    this.listen(this.domNode, 'dblclick', ({ target }) => this.open(this.indexOf(target)))
    this.listen(this.domNode, 'keydown', (event) => this.handleKey(event))
    this.entries = options.entries ?? []
  }

  get entries(): readonly Entry[] {
    return this.#entries
  }

  /** Selected entries stay selected if they are still in the list. */
  set entries(entries: readonly Entry[]) {
    const { selected } = this
    this.#entries = [...entries]
    this.#rows = this.#entries.map((entry) => this.makeRow(entry))
    const sections: HTMLElement[] = []
    for (let from = 0; from < this.#rows.length; from += sectionSize) {
      const section = make('div', 'section', { role: 'presentation' })
      section.append(...this.#rows.slice(from, from + sectionSize))
      sections.push(section)
    }
    const { empty = '' } = this.#options
    this.domNode.replaceChildren(
      ...(sections.length ? sections : [make('p', 'empty', { textContent: empty })]),
    )
    this.#tabStop = this.#anchor = 0
    this.selected = selected
  }

  get selected(): Entry[] {
    return this.#entries.filter((_, index) => this.#selected.has(index))
  }

  /** Selects entries without firing an event. Ignores entries that aren't in the list. */
  set selected(entries: readonly Entry[]) {
    const selectedEntries = new Set(entries)
    this.setSelected(this.#entries.flatMap((entry, index) => (selectedEntries.has(entry) ? [index] : [])))
    this.setTabStop(
      Math.min(...this.#selected, this.#selected.size ? Number.POSITIVE_INFINITY : this.#tabStop),
    )
  }

  reveal(entry: Entry): void {
    this.#rows[this.#entries.indexOf(entry)]?.scrollIntoView({ block: 'nearest' })
  }

  private makeRow(entry: Entry): HTMLElement {
    const row = make('div', 'row', { role: 'option', tabIndex: -1, ariaSelected: 'false' })
    const content = this.#options.renderEntry(entry)
    row.append(...(Array.isArray(content) ? content : [content]))
    return row
  }

  private setSelected(indexes: number[]): void {
    const previous = this.#selected
    this.#selected = new Set(indexes)
    for (const index of new Set([...previous, ...indexes])) {
      const row = this.#rows[index]
      if (row) row.ariaSelected = String(this.#selected.has(index))
    }
  }

  private setTabStop(index: number): void {
    const previous = this.#rows[this.#tabStop]
    if (previous) previous.tabIndex = -1
    this.#tabStop = index
    const row = this.#rows[index]
    if (row) row.tabIndex = 0
  }

  private indexOf(target: EventTarget | null): number {
    const row = (target as Element).closest<HTMLElement>('.row')
    return row ? this.#rows.indexOf(row) : -1
  }

  private open(index: number): void {
    if (index >= 0) this.emit('open', this.#entries[index]!)
  }

  private handleClick(event: MouseEvent): void {
    const index = this.indexOf(event.target)
    // The second click of a double click opens what the first one selected.
    if (index < 0 || event.detail > 1) return
    this.setTabStop(index)
    this.selectRow(index, event.shiftKey, true)
  }

  private selectRow(index: number, isRange: boolean, toggles: boolean): void {
    const { multiple } = this.#options
    if (multiple && isRange) {
      const [from, to] = [this.#anchor, index].sort((a, b) => a - b) as [number, number]
      this.setSelected(Array.from({ length: to - from + 1 }, (_, step) => from + step))
    } else if (multiple && toggles) {
      const others = [...this.#selected].filter((other) => other !== index)
      this.setSelected(this.#selected.has(index) ? others : [...others, index])
    } else this.setSelected([index])
    if (!isRange) this.#anchor = index
    this.emit('select', this.selected)
  }

  private handleKey(event: KeyboardEvent): void {
    const { key } = event
    const focusedIndex = this.indexOf(event.target)
    // Controls inside a row handle their own keys.
    if (focusedIndex < 0 || event.target !== this.#rows[focusedIndex] || event.altKey) return
    const last = this.#rows.length - 1
    const targetIndexes: Record<string, number> = {
      ArrowDown: focusedIndex + 1,
      ArrowUp: focusedIndex - 1,
      Home: 0,
      End: last,
    }
    const { multiple } = this.#options
    const isCommand = event.ctrlKey || event.metaKey
    const nextIndex =
      targetIndexes[key] ?? (isCommand ? undefined : this.#typeAhead.find(key, this.#rows, focusedIndex))
    if (nextIndex !== undefined) this.goTo(Math.max(0, Math.min(last, nextIndex)), event.shiftKey)
    else if (key === 'Enter') this.open(focusedIndex)
    else if (key === ' ') this.selectRow(focusedIndex, event.shiftKey, true)
    else if (multiple && isCommand && letterOf(event) === 'a') {
      this.setSelected([...this.#rows.keys()])
      this.emit('select', this.selected)
    } else return
    event.preventDefault()
  }

  /** Moves the focus. If only one entry can be selected, the selection moves, too. */
  private goTo(index: number, isRange: boolean): void {
    this.setTabStop(index)
    this.#rows[index]!.focus()
    if (!this.#options.multiple || isRange) this.selectRow(index, isRange, false)
  }
}
