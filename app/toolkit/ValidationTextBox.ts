import Control from './Control'

export interface TextBoxOptions {
  value?: string
  /** Whether an empty value is invalid. */
  required?: boolean
  /** Removes spaces at both ends of the value. */
  trim?: boolean
  disabled?: boolean
  placeholder?: string
  /** Shown while the value is invalid. */
  invalidMessage?: string
  /** The field's name for screen readers, if no label names it. */
  label?: string
  validator?: (value: string) => boolean
}

const template = `
<div class="toolkit-text-box">
  <input type="text" class="toolkit-input" autocomplete="off" data-attach-point="inputNode">
  <div class="message" role="alert" data-attach-point="messageNode"></div>
</div>`

let count = 0

/**
 * A text field that shows whether its value is valid. "change" fires when the user has changed the value and leaves the
 * field or presses Enter, and when code sets another value.
 */
export default class ValidationTextBox extends Control<{ change: { value: string } }> {
  onChange = this.hook<[value: string]>('change', 'value')
  inputNode = this.attached<HTMLInputElement>('inputNode')
  trim: boolean
  invalidMessage: string
  validator?: (value: string) => boolean
  #messageNode = this.attached('messageNode')
  #reportedValue: string

  constructor(options: TextBoxOptions = {}, node?: HTMLElement | string | null) {
    super({ template }, node)
    const { inputNode } = this
    this.trim = options.trim ?? false
    this.invalidMessage = options.invalidMessage ?? ''
    this.validator = options.validator
    inputNode.value = options.value ?? ''
    inputNode.disabled = options.disabled ?? false
    this.placeholder = options.placeholder ?? ''
    this.required = options.required ?? false
    if (options.label) inputNode.ariaLabel = options.label
    // Screen readers read the message again when the user returns to the field.
    this.#messageNode.id = `toolkitMessage${count++}`
    inputNode.setAttribute('aria-describedby', this.#messageNode.id)
    this.#reportedValue = this.value

    this.listen(inputNode, 'input', () => this.handleInput())
    this.listen(inputNode, 'change', () => this.reportChange())
    this.listen(inputNode, 'blur', () => this.validate())
  }

  get value(): string {
    const { value } = this.inputNode
    return this.trim ? value.trim() : value
  }

  set value(value: string | null | undefined) {
    this.inputNode.value = value ?? ''
    this.reportChange()
  }

  get disabled(): boolean {
    return this.inputNode.disabled
  }

  set disabled(disabled: boolean) {
    this.inputNode.disabled = disabled
  }

  get placeholder(): string {
    return this.inputNode.placeholder
  }

  set placeholder(text: string) {
    this.inputNode.placeholder = text
  }

  get required(): boolean {
    return this.inputNode.required
  }

  set required(required: boolean) {
    this.inputNode.required = required
  }

  isValid(): boolean {
    const { value } = this
    return value ? this.accepts(value) : !this.required
  }

  /** Returns whether the value is valid, and updates the message. */
  validate(): boolean {
    const isValid = this.isValid()
    this.inputNode.ariaInvalid = String(!isValid)
    const message = isValid ? this.getNote() : this.invalidMessage
    if (message !== this.#messageNode.textContent) this.#messageNode.textContent = message
    if (isValid) this.domNode.classList.remove('show-error')
    return isValid
  }

  /** Like `validate`, but keeps an error visible below the field until it is corrected, even without the focus. */
  reportValidity(): boolean {
    const isValid = this.validate()
    this.domNode.classList.toggle('show-error', !isValid)
    return isValid
  }

  focus(): void {
    this.inputNode.focus()
  }

  protected accepts(value: string): boolean {
    return this.validator?.(value) ?? true
  }

  /** A message to show with a valid value. */
  protected getNote(): string {
    return ''
  }

  /** While the user types, an error disappears as soon as it is corrected, but a new one doesn't appear yet. */
  protected handleInput(): void {
    if (this.isValid() || this.#messageNode.textContent) this.validate()
  }

  protected reportChange(): void {
    this.validate()
    const { value } = this
    if (value === this.#reportedValue) return
    this.#reportedValue = value
    this.onChange(value)
  }
}
