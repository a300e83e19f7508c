import Control from 'toolkit/Control'
import make from 'toolkit/make'
import '../css/select.css'

export interface SelectOption {
  value: string | number
  /** The option's text. If `text` is set, that is shown instead, because `label` contains markup. */
  label: string
  text?: string
  type?: 'separator'
  selected?: boolean
  disabled?: boolean
}

/** A list to select one option from. Fires "change" when the user selects another one. */
export default class Select<Option extends SelectOption = SelectOption> extends Control<{
  change: { value: Option['value'] }
}> {
  declare domNode: HTMLSelectElement
  #options: Option[] = []
  #value: Option['value'] | undefined
  #previousValue: Option['value'] | undefined

  constructor(options: { label?: string } = {}, node?: HTMLElement | string | null) {
    super({ template: '<select class="corvaneAnalysisSelect toolkit-input"></select>' }, node)
    if (options.label) this.domNode.ariaLabel = options.label
    this.listen(this.domNode, 'change', () => {
      this.#previousValue = this.#value
      this.#value = this.#options.find(({ value }) => String(value) === this.domNode.value)?.value
      this.emit('change', { value: this.#value! })
    })
  }

  get required(): boolean {
    return this.domNode.required
  }

  set required(required: boolean) {
    this.domNode.required = required
  }

  get disabled(): boolean {
    return this.domNode.disabled
  }

  set disabled(disabled: boolean) {
    this.domNode.disabled = disabled
  }

  get value(): Option['value'] | undefined {
    return this.#value
  }

  /** Ignores a value that no option has. */
  set value(value: Option['value'] | undefined) {
    const option = this.#options.find((candidate) => String(candidate.value) === String(value))
    if (!option) return
    this.#previousValue = this.#value
    this.#value = option.value
    this.domNode.value = String(option.value)
  }

  /** Sets `value`, for callers that set properties by name. */
  set(_name: 'value', value: Option['value']): void {
    this.value = value
  }

  getOptions(): readonly Option[] {
    return this.#options
  }

  /** The selected option. */
  get option(): Option | undefined {
    return this.#options.find(({ value }) => value === this.#value)
  }

  addOption(added: Option | readonly Option[]): void {
    this.setOptions([...this.#options, ...[added].flat()] as Option[])
  }

  /** Without an argument, removes all options. */
  removeOption(removed: Option | readonly Option[] = this.#options): void {
    const removedOptions = [removed].flat() as Option[]
    this.setOptions(this.#options.filter((option) => !removedOptions.includes(option)))
  }

  /** Returns to the previous value. */
  reset(): void {
    this.value = this.#previousValue
  }

  private setOptions(options: Option[]): void {
    const added = options.filter((option) => !this.#options.includes(option))
    this.#options = options
    this.domNode.replaceChildren(...options.map(createElement))
    const choices = options.filter(({ type, disabled }) => !type && !disabled)
    const current = choices.find(({ value }) => value === this.#value)
    this.#value = (added.findLast(({ selected }) => selected) ?? current ?? choices[0])?.value
    this.domNode.value = String(this.#value ?? '')
  }
}

function createElement({ type, value, label, text = label, disabled = false }: SelectOption): HTMLElement {
  if (type) return make('hr')
  return make('option', '', { value: String(value), textContent: text, disabled })
}
