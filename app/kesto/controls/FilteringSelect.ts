import Control from 'toolkit/Control'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import findEntries, { type Entry, fold } from './filteringSelect/findEntries'
import OptionList from './filteringSelect/OptionList'
import { inLine } from './grid/GridColumn'
import './css/filteringSelect.css'

export type { Entry }

export interface FilteringSelectOptions<Value> extends WidgetOptions {
  /** The field's name for screen readers. */
  label: string
  entries?: Entry<Value>[]
  value?: Value
  /** Whether an entry has to be selected. */
  required?: boolean
  /** Accepts a value that isn't in the list until the user selects another one. Otherwise, it is shown as invalid. */
  keepsUnlisted?: boolean
  /** For text values: accepts any typed text, even if it isn't in the list. */
  takesAny?: boolean
  /** Formats a value that isn't in the list. */
  show?: (value: Value) => string
  placeholder?: string
  /** The message if no entry matches the typed text. */
  empty?: string
}

const template = `
<div class="kesto-filtering-select">
  <div data-attach-point="boxNode"></div>
  <div class="notice" data-attach-point="noticeNode"></div>
</div>`

const page = 8

/** Up to this many entries, a phone's keyboard stays closed, because it would only cover them. */
const few = 12

/**
 * A field to select one of many entries. Typing filters the list. Leaving the field selects the marked entry, or
 * restores the selection if nothing matches. "change" fires when the user selects another entry, or none.
 */
export default class FilteringSelect<Value = unknown> extends Control<{ change: { value: unknown } }> {
  inputNode: HTMLInputElement
  #options: FilteringSelectOptions<Value>
  #box: ValidationTextBox
  #list: OptionList
  #entries: readonly Entry<Value>[] = []
  #folded: string[] = []
  /** Indexes of the entries that the open list shows. */
  #found: number[] = []
  #chosen: Entry<Value> | undefined

  constructor(options: FilteringSelectOptions<Value>, node?: HTMLElement | null) {
    super({ template }, node)
    applyWidgetOptions(this, options)
    this.#options = options
    const { label, placeholder } = options
    this.#box = this.own(
      new ValidationTextBox(
        { label, placeholder, validator: () => this.isAccepted() },
        this.attached('boxNode'),
      ),
    )
    this.#list = this.own(new OptionList(label))
    this.domNode.append(this.#list.domNode)
    this.inputNode = this.#box.inputNode
    this.inputNode.role = 'combobox'
    this.inputNode.ariaAutoComplete = 'list'
    this.inputNode.ariaExpanded = 'false'
    this.inputNode.setAttribute('aria-controls', this.#list.id)
    this.listen(this.inputNode, 'click', () => this.open())
    this.listen(this.inputNode, 'input', () => this.narrow())
    this.listen(this.inputNode, 'keydown', (event) => this.press(event))
    this.listen(this.inputNode, 'blur', () => this.leave())
    this.own(this.#list.on('choose', (index) => this.choose(this.#entries[this.#found[index]!])))
    this.entries = options.entries ?? []
    this.setValue(options.value)
    // Set this last, so that an initially empty field isn't marked as invalid.
    this.required = options.required ?? false
  }

  get entries(): readonly Entry<Value>[] {
    return this.#entries
  }

  /** Keeps the selection. */
  set entries(entries: readonly Entry<Value>[]) {
    this.#entries = entries
    this.#folded = entries.map(({ label }) => fold(inLine(label)))
    this.inputNode.inputMode = entries.length > few || this.#options.takesAny ? 'text' : 'none'
    const isTyped = this.#box.value !== this.label
    this.#chosen = entries.find(({ value }) => value === this.#chosen?.value) ?? this.#chosen
    if (isTyped || this.#list.isOpen) this.narrow()
    else if (this.#chosen) this.showChosen()
    if (isTyped) this.leave()
  }

  /** Loads the entries, and shows that they are loading or why that failed. Never rejects. */
  loadEntries(ask: (signal: AbortSignal) => Promise<Entry<Value>[]>): Promise<void> {
    return this.load(ask, (entries) => (this.entries = entries), this.attached('noticeNode'))
  }

  /** Undefined if nothing is selected. */
  getValue(): Value | undefined {
    return this.#chosen?.value
  }

  setValue(value: Value | null | undefined): void {
    this.#chosen = this.find(value)
    this.showChosen()
  }

  get required(): boolean {
    return this.#box.required
  }

  set required(required: boolean) {
    this.#box.required = required
  }

  get invalidMessage(): string {
    return this.#box.invalidMessage
  }

  isValid(): boolean {
    return this.#box.isValid()
  }

  /** Returns whether the selection is valid, and marks the field if it isn't. */
  validate(): boolean {
    this.explain()
    return this.#box.validate()
  }

  /** Like `validate`, but the message stays visible until the selection is valid. */
  reportValidity(): boolean {
    this.explain()
    return this.#box.reportValidity()
  }

  focus(): void {
    this.#box.focus()
  }

  /** The entry for a value, or a new one if the list doesn't have it. */
  private find(value: Value | null | undefined): Entry<Value> | undefined {
    const listed = this.#entries.find((entry) => entry.value === value)
    if (listed || value === undefined || value === null || value === '') return listed
    const { show = String } = this.#options
    return { value, label: show(value) }
  }

  private get label(): string {
    return inLine(this.#chosen?.label ?? '')
  }

  private isAccepted(): boolean {
    return this.#box.value === this.label && (!!this.#options.keepsUnlisted || this.isListed())
  }

  private isListed(): boolean {
    return !!this.#chosen && this.#entries.includes(this.#chosen)
  }

  private explain(): void {
    const { choose, unlisted } = kestoNls.filteringSelect
    const isGone = this.#chosen && !this.#options.keepsUnlisted && !this.isListed()
    this.#box.invalidMessage = isGone ? unlisted.replace('${value}', () => this.#chosen!.label) : choose
  }

  private showChosen(): void {
    this.explain()
    this.#box.value = this.inputNode.title = this.label
  }

  /** Shows all entries. The text is selected, so that typing replaces it. */
  private open(): void {
    if (this.#list.isOpen) return
    this.inputNode.select()
    this.offer('')
  }

  private narrow(): void {
    this.offer(this.#box.value)
  }

  private offer(typed: string): void {
    if (this.attached('noticeNode').ariaBusy) return
    this.#found = findEntries(this.#folded, typed)
    const chosen = this.#chosen ? this.#found.indexOf(this.#entries.indexOf(this.#chosen)) : -1
    const { empty = kestoNls.filteringSelect.empty } = this.#options
    this.#list.open(this.inputNode)
    const labels = this.#found.map((index) => this.#entries[index]!.label)
    this.#list.show(labels, { chosen, active: typed.trim() ? 0 : chosen, empty })
    this.inputNode.ariaExpanded = 'true'
    this.tellActive()
  }

  private close(): void {
    this.#list.close()
    this.inputNode.ariaExpanded = 'false'
    this.tellActive()
  }

  private tellActive(): void {
    const { activeId } = this.#list
    if (activeId) this.inputNode.setAttribute('aria-activedescendant', activeId)
    else this.inputNode.removeAttribute('aria-activedescendant')
  }

  private choose(entry: Entry<Value> | undefined): void {
    const isOther = entry !== this.#chosen
    this.#chosen = entry
    this.close()
    this.showChosen()
    if (isOther) this.emit('change', { value: entry?.value })
  }

  private leave(): void {
    // Keep the text if the user only switched to another window, or if the entries are still loading.
    if (document.activeElement === this.inputNode || this.attached('noticeNode').ariaBusy) return
    const typed = this.#box.value
    if (typed === '' && !this.required) this.choose(undefined)
    else if (typed !== this.label)
      this.choose(this.#entries[this.#folded.indexOf(fold(typed.trim()))] ?? this.unlisted(typed))
    else this.close()
  }

  /**
   * The entry to select if the text matches none: the text itself with `takesAny`, or else the marked entry, like with
   * the Tab key, or else the previous selection.
   */
  private unlisted(typed: string): Entry<Value> | undefined {
    if (this.#options.takesAny) return this.find(typed as Value)
    const marked = this.#list.isOpen ? this.#found[this.#list.active] : undefined
    return marked === undefined ? this.#chosen : this.#entries[marked]
  }

  private press(event: KeyboardEvent): void {
    const { key } = event
    const { isOpen, active } = this.#list
    const step = { ArrowDown: 1, ArrowUp: -1, PageDown: page, PageUp: -page }[key]
    if (step) {
      if (isOpen) this.#list.activate(Math.max(0, active + step))
      else this.open()
      this.tellActive()
    } else if (isOpen && key === 'Escape') {
      this.close()
      this.showChosen()
      // Don't let Escape close the surrounding dialog, too.
      event.stopPropagation()
    } else if (isOpen && active >= 0 && (key === 'Enter' || key === 'Tab')) {
      this.choose(this.#entries[this.#found[active]!])
      if (key === 'Tab') return
    } else return
    event.preventDefault()
  }
}
