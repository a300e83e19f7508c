import Control from 'toolkit/Control'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import findEntries, { type Entry, fold } from './filteringSelect/findEntries'
import OptionList from './filteringSelect/OptionList'
import { toSingleLine } from './grid/GridColumn'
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
  acceptsAnyText?: boolean
  /** Formats a value that isn't in the list. */
  formatValue?: (value: Value) => string
  placeholder?: string
  /** The message if no entry matches the typed text. */
  empty?: string
}

const template = `
<div class="kesto-filtering-select">
  <div data-attach-point="boxNode"></div>
  <div class="notice" data-attach-point="noticeNode"></div>
</div>`

const pageSize = 8

/** Up to this many entries, a phone's keyboard stays closed, because it would only cover them. */
const shortListLength = 12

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
  #foldedLabels: string[] = []
  /** Indexes of the entries that the open list shows. */
  #matches: number[] = []
  #selected: Entry<Value> | undefined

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
    this.listen(this.inputNode, 'input', () => this.updateMatches())
    this.listen(this.inputNode, 'keydown', (event) => this.handleKey(event))
    this.listen(this.inputNode, 'blur', () => this.commitText())
    this.own(this.#list.on('select', (index) => this.select(this.#entries[this.#matches[index]!])))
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
    this.#foldedLabels = entries.map(({ label }) => fold(toSingleLine(label)))
    this.inputNode.inputMode =
      entries.length > shortListLength || this.#options.acceptsAnyText ? 'text' : 'none'
    const isTyped = this.#box.value !== this.selectedLabel
    this.#selected = entries.find(({ value }) => value === this.#selected?.value) ?? this.#selected
    if (isTyped || this.#list.isOpen) this.updateMatches()
    else if (this.#selected) this.showSelected()
    if (isTyped) this.commitText()
  }

  /** Loads the entries, and shows that they are loading or why that failed. Never rejects. */
  loadEntries(request: (signal: AbortSignal) => Promise<Entry<Value>[]>): Promise<void> {
    return this.load(request, (entries) => (this.entries = entries), this.attached('noticeNode'))
  }

  /** Undefined if nothing is selected. */
  getValue(): Value | undefined {
    return this.#selected?.value
  }

  setValue(value: Value | null | undefined): void {
    this.#selected = this.findEntry(value)
    this.showSelected()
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
    this.updateMessage()
    return this.#box.validate()
  }

  /** Like `validate`, but the message stays visible until the selection is valid. */
  reportValidity(): boolean {
    this.updateMessage()
    return this.#box.reportValidity()
  }

  focus(): void {
    this.#box.focus()
  }

  /** The entry for a value, or a new one if the list doesn't have it. */
  private findEntry(value: Value | null | undefined): Entry<Value> | undefined {
    const listed = this.#entries.find((entry) => entry.value === value)
    if (listed || value === undefined || value === null || value === '') return listed
    const { formatValue = String } = this.#options
    return { value, label: formatValue(value) }
  }

  private get selectedLabel(): string {
    return toSingleLine(this.#selected?.label ?? '')
  }

  private isAccepted(): boolean {
    return this.#box.value === this.selectedLabel && (!!this.#options.keepsUnlisted || this.isListed())
  }

  private isListed(): boolean {
    return !!this.#selected && this.#entries.includes(this.#selected)
  }

  private updateMessage(): void {
    const { choose, unlisted } = kestoNls.filteringSelect
    const isGone = this.#selected && !this.#options.keepsUnlisted && !this.isListed()
    this.#box.invalidMessage = isGone ? unlisted.replace('${value}', () => this.#selected!.label) : choose
  }

  private showSelected(): void {
    this.updateMessage()
    this.#box.value = this.inputNode.title = this.selectedLabel
  }

  /** Shows all entries. The text is selected, so that typing replaces it. */
  private open(): void {
    if (this.#list.isOpen) return
    this.inputNode.select()
    this.showMatches('')
  }

  private updateMatches(): void {
    this.showMatches(this.#box.value)
  }

  private showMatches(typed: string): void {
    if (this.attached('noticeNode').ariaBusy) return
    this.#matches = findEntries(this.#foldedLabels, typed)
    const selectedIndex = this.#selected ? this.#matches.indexOf(this.#entries.indexOf(this.#selected)) : -1
    const { empty = kestoNls.filteringSelect.empty } = this.#options
    this.#list.open(this.inputNode)
    const labels = this.#matches.map((index) => this.#entries[index]!.label)
    // A list can have both "Muller" and "Müller".
    const typedIndex = Math.max(0, labels.indexOf(typed.trim()))
    this.#list.show(labels, { selectedIndex, activeIndex: typed.trim() ? typedIndex : selectedIndex, empty })
    this.inputNode.ariaExpanded = 'true'
    this.updateActiveDescendant()
  }

  private close(): void {
    this.#list.close()
    this.inputNode.ariaExpanded = 'false'
    this.updateActiveDescendant()
  }

  private updateActiveDescendant(): void {
    const { activeId } = this.#list
    if (activeId) this.inputNode.setAttribute('aria-activedescendant', activeId)
    else this.inputNode.removeAttribute('aria-activedescendant')
  }

  private select(entry: Entry<Value> | undefined): void {
    const isChanged = entry !== this.#selected
    this.#selected = entry
    this.close()
    this.showSelected()
    if (isChanged) this.emit('change', { value: entry?.value })
  }

  private commitText(): void {
    // Keep the text if the user only switched to another window, or if the entries are still loading.
    if (document.activeElement === this.inputNode || this.attached('noticeNode').ariaBusy) return
    const typed = this.#box.value
    if (typed === '' && !this.required) this.select(undefined)
    else if (typed !== this.selectedLabel)
      this.select(
        this.#entries.find(({ label }) => label === typed.trim()) ??
          this.#entries[this.#foldedLabels.indexOf(fold(typed.trim()))] ??
          this.resolveUnlisted(typed),
      )
    else this.close()
  }

  /**
   * The entry to select if the text matches none: the text itself with `acceptsAnyText`, or else the marked entry, like
   * with the Tab key, or else the previous selection.
   */
  private resolveUnlisted(typed: string): Entry<Value> | undefined {
    if (this.#options.acceptsAnyText) return this.findEntry(typed as Value)
    const entryIndex = this.#list.isOpen ? this.#matches[this.#list.activeIndex] : undefined
    return entryIndex === undefined ? this.#selected : this.#entries[entryIndex]
  }

  private handleKey(event: KeyboardEvent): void {
    const { key } = event
    const { isOpen, activeIndex } = this.#list
    const step = { ArrowDown: 1, ArrowUp: -1, PageDown: pageSize, PageUp: -pageSize }[key]
    if (step) {
      if (isOpen) this.#list.activate(Math.max(0, activeIndex + step))
      else this.open()
      this.updateActiveDescendant()
    } else if (isOpen && key === 'Escape') {
      this.close()
      this.showSelected()
      // Don't let Escape close the surrounding dialog, too.
      event.stopPropagation()
    } else if (isOpen && activeIndex >= 0 && (key === 'Enter' || key === 'Tab')) {
      this.select(this.#entries[this.#matches[activeIndex]!])
      if (key === 'Tab') return
    } else return
    event.preventDefault()
  }
}
