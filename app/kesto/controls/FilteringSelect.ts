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
  /** One has to be chosen. */
  required?: boolean
  /** A value that is in no entry counts until the user chooses another one; else it is shown, but not accepted. */
  keepsUnlisted?: boolean
  /** For texts: one that is typed counts, whether it is in the list or not. */
  takesAny?: boolean
  /** How such a value is written. */
  show?: (value: Value) => string
  placeholder?: string
  /** What is said where nothing in the list fits what was typed. */
  empty?: string
}

const template = `
<div class="kesto-filtering-select">
  <div data-attach-point="boxNode"></div>
  <div class="notice" data-attach-point="noticeNode"></div>
</div>`

const page = 8

/** With so few, a phone's keyboard would only cover them. */
const few = 12

/**
 * A field to choose one of many entries with, which typing narrows down. Who types and leaves it takes what the list
 * marks; where nothing fits, what was chosen comes back. "change" comes when the user chooses another entry, or none.
 */
export default class FilteringSelect<Value = unknown> extends Control<{ change: { value: unknown } }> {
  inputNode: HTMLInputElement
  #options: FilteringSelectOptions<Value>
  #box: ValidationTextBox
  #list: OptionList
  #entries: readonly Entry<Value>[] = []
  #folded: string[] = []
  /** The places of the entries that the open list shows. */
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
    // From now on; what is empty from the start isn't wrong yet.
    this.required = options.required ?? false
  }

  get entries(): readonly Entry<Value>[] {
    return this.#entries
  }

  /** What is chosen stays so. */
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

  /** Fills the list with what takes time, and says so; rejects never. */
  loadEntries(ask: (signal: AbortSignal) => Promise<Entry<Value>[]>): Promise<void> {
    return this.load(ask, (entries) => (this.entries = entries), this.attached('noticeNode'))
  }

  /** Undefined where nothing is chosen. */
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

  /** Shows whether the choice will do, and says so. */
  validate(): boolean {
    this.explain()
    return this.#box.validate()
  }

  /** The same, to be read until a choice will do. */
  reportValidity(): boolean {
    this.explain()
    return this.#box.reportValidity()
  }

  focus(): void {
    this.#box.focus()
  }

  /** The entry of a value, or one made for it. */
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

  /** With all entries; the text is selected, so that typing begins anew. */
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
    // Who looks something up in another window goes on typing afterwards; what was typed waits for a list on its way.
    if (document.activeElement === this.inputNode || this.attached('noticeNode').ariaBusy) return
    const typed = this.#box.value
    if (typed === '' && !this.required) this.choose(undefined)
    else if (typed !== this.label)
      this.choose(this.#entries[this.#folded.indexOf(fold(typed.trim()))] ?? this.unlisted(typed))
    else this.close()
  }

  /** A click on what comes next takes the marked entry, as the Tab key does: what was chosen isn't what was typed. */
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
      // The dialog around has an answer to this key, too.
      event.stopPropagation()
    } else if (isOpen && active >= 0 && (key === 'Enter' || key === 'Tab')) {
      this.choose(this.#entries[this.#found[active]!])
      if (key === 'Tab') return
    } else return
    event.preventDefault()
  }
}
