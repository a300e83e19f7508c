import Control from './Control'

export interface TextBoxOptions {
  value?: string
  /** An empty value isn't accepted. */
  required?: boolean
  /** The value has no blanks around it. */
  trim?: boolean
  disabled?: boolean
  placeholder?: string
  /** Shown while the value isn't accepted. */
  invalidMessage?: string
  /** The field's name for screen readers, where no label names it. */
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
 * A text field that says whether its value will do. "change" comes when the user leaves the field with
 * another value or presses Enter, and when the page sets one.
 */
export default class ValidationTextBox extends Control<{ change: { value: string } }> {
  onChange = this.hook<[value: string]>('change', 'value')
  inputNode = this.attached<HTMLInputElement>('inputNode')
  trim: boolean
  invalidMessage: string
  validator?: (value: string) => boolean
  #messageNode = this.attached('messageNode')
  #told: string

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
    // Who comes back to the field hears it again.
    this.#messageNode.id = `toolkitMessage${count++}`
    inputNode.setAttribute('aria-describedby', this.#messageNode.id)
    this.#told = this.value

    this.listen(inputNode, 'input', () => this.follow())
    this.listen(inputNode, 'change', () => this.tell())
    this.listen(inputNode, 'blur', () => this.validate())
  }

  get value(): string {
    const { value } = this.inputNode
    return this.trim ? value.trim() : value
  }

  set value(value: string | null | undefined) {
    this.inputNode.value = value ?? ''
    this.tell()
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

  /** Shows whether the value will do, and says so. */
  validate(): boolean {
    const isValid = this.isValid()
    this.inputNode.ariaInvalid = String(!isValid)
    const message = isValid ? this.getNote() : this.invalidMessage
    if (message !== this.#messageNode.textContent) this.#messageNode.textContent = message
    if (isValid) this.domNode.classList.remove('insists')
    return isValid
  }

  /** What is wrong stays to be read below the field, wherever the user goes, until it is put right. */
  reportValidity(): boolean {
    const isValid = this.validate()
    this.domNode.classList.toggle('insists', !isValid)
    return isValid
  }

  focus(): void {
    this.inputNode.focus()
  }

  protected accepts(value: string): boolean {
    return this.validator?.(value) ?? true
  }

  /** What there is to say of a value that will do. */
  protected getNote(): string {
    return ''
  }

  /** A message goes as soon as it is no longer true, but comes only when the user is done. */
  protected follow(): void {
    if (this.isValid() || this.#messageNode.textContent) this.validate()
  }

  protected tell(): void {
    this.validate()
    const { value } = this
    if (value === this.#told) return
    this.#told = value
    this.onChange(value)
  }
}
