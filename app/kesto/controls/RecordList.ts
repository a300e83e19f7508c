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
  show: (entry: Entry) => string | Node | Node[]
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
  #stop = 0
  /** The index of the row where a Shift selection begins. */
  #anchor = 0
  #typing = new TypeAhead()

  constructor(options: RecordListOptions<Entry>, node?: HTMLElement | null) {
    super({ template: '<div role="listbox"></div>', baseClass: 'kesto-record-list' }, node)
    applyWidgetOptions(this, options)
    this.#options = options
    this.domNode.ariaLabel = options.label
    this.domNode.ariaMultiSelectable = String(!!options.multiple)
    this.listen(this.domNode, 'click', (event) => this.click(event))
    this.listen(this.domNode, 'dblclick', ({ target }) => this.open(this.indexOf(target)))
    this.listen(this.domNode, 'keydown', (event) => this.press(event))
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
    this.#stop = this.#anchor = 0
    this.selected = selected
  }

  get selected(): Entry[] {
    return this.#entries.filter((_, index) => this.#selected.has(index))
  }

  /** Selects entries without firing an event. Ignores entries that aren't in the list. */
  set selected(entries: readonly Entry[]) {
    const wanted = new Set(entries)
    this.mark(this.#entries.flatMap((entry, index) => (wanted.has(entry) ? [index] : [])))
    this.moveStop(Math.min(...this.#selected, this.#selected.size ? Number.POSITIVE_INFINITY : this.#stop))
  }

  reveal(entry: Entry): void {
    this.#rows[this.#entries.indexOf(entry)]?.scrollIntoView({ block: 'nearest' })
  }

  private makeRow(entry: Entry): HTMLElement {
    const row = make('div', 'row', { role: 'option', tabIndex: -1, ariaSelected: 'false' })
    const content = this.#options.show(entry)
    row.append(...(Array.isArray(content) ? content : [content]))
    return row
  }

  private mark(indexes: number[]): void {
    const former = this.#selected
    this.#selected = new Set(indexes)
    for (const index of new Set([...former, ...indexes])) {
      const row = this.#rows[index]
      if (row) row.ariaSelected = String(this.#selected.has(index))
    }
  }

  private moveStop(to: number): void {
    const former = this.#rows[this.#stop]
    if (former) former.tabIndex = -1
    this.#stop = to
    const row = this.#rows[to]
    if (row) row.tabIndex = 0
  }

  private indexOf(target: EventTarget | null): number {
    const row = (target as Element).closest<HTMLElement>('.row')
    return row ? this.#rows.indexOf(row) : -1
  }

  private open(index: number): void {
    if (index >= 0) this.emit('open', this.#entries[index]!)
  }

  private click(event: MouseEvent): void {
    const index = this.indexOf(event.target)
    // The second click of a double click opens what the first one selected.
    if (index < 0 || event.detail > 1) return
    this.moveStop(index)
    this.choose(index, event.shiftKey, true)
  }

  private choose(index: number, isRange: boolean, toggles: boolean): void {
    const { multiple } = this.#options
    if (multiple && isRange) {
      const [from, to] = [this.#anchor, index].sort((a, b) => a - b) as [number, number]
      this.mark(Array.from({ length: to - from + 1 }, (_, step) => from + step))
    } else if (multiple && toggles) {
      const others = [...this.#selected].filter((other) => other !== index)
      this.mark(this.#selected.has(index) ? others : [...others, index])
    } else this.mark([index])
    if (!isRange) this.#anchor = index
    this.emit('select', this.selected)
  }

  private press(event: KeyboardEvent): void {
    const { key } = event
    const at = this.indexOf(event.target)
    // Controls inside a row handle their own keys.
    if (at < 0 || event.target !== this.#rows[at] || event.altKey) return
    const last = this.#rows.length - 1
    const steps: Record<string, number> = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: last }
    const { multiple } = this.#options
    const isCommand = event.ctrlKey || event.metaKey
    const to = steps[key] ?? (isCommand ? undefined : this.#typing.find(key, this.#rows, at))
    if (to !== undefined) this.goTo(Math.max(0, Math.min(last, to)), event.shiftKey)
    else if (key === 'Enter') this.open(at)
    else if (key === ' ') this.choose(at, event.shiftKey, true)
    else if (multiple && isCommand && letterOf(event) === 'a') {
      this.mark([...this.#rows.keys()])
      this.emit('select', this.selected)
    } else return
    event.preventDefault()
  }

  /** Moves the focus. If only one entry can be selected, the selection moves, too. */
  private goTo(index: number, isRange: boolean): void {
    this.moveStop(index)
    this.#rows[index]!.focus()
    if (!this.#options.multiple || isRange) this.choose(index, isRange, false)
  }
}
