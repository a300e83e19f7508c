import ValidationTextBox, { type TextBoxOptions } from 'toolkit/ValidationTextBox'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'

export interface URLInputOptions extends TextBoxOptions, WidgetOptions {
  /** Whether the URL must lead to a REST services directory. */
  rest?: boolean
  /** Whether a host name without a domain is accepted. */
  allowNamed?: boolean
  /** Whether "localhost" is accepted. */
  allowLocal?: boolean
}

/** A text box for the URLs of services. */
export default class URLInput extends ValidationTextBox {
  declaredClass = 'kesto.controls.URLInput'
  rest: boolean
  allowNamed: boolean
  allowLocal: boolean

  constructor(options: URLInputOptions = {}, node?: HTMLElement | string | null) {
    const invalidMessage = kestoNls.urlInput.invalidUrl
    super({ required: true, trim: true, ...options, invalidMessage }, node)
    this.domNode.classList.add('kesto-url-input')
    applyWidgetOptions(this, options)
    this.inputNode.inputMode = 'url'
    this.inputNode.dir = 'ltr'
    this.rest = options.rest ?? true
    this.allowNamed = options.allowNamed ?? true
    this.allowLocal = options.allowLocal ?? true
  }

  /** Gets a property by name, for external widgets. */
  get<Name extends keyof this>(name: Name): this[Name] {
    return this[name]
  }

  set<Name extends keyof this>(name: Name, value: this[Name]): this {
    this[name] = value
    return this
  }

  setValue(value: string | null | undefined): void {
    this.value = value
  }

  protected override accepts(value: string): boolean {
    if (Number.isFinite(Number(value)) || !this.beginsWithHost(value)) return false
    if (this.rest && !/\/rest\/services/i.test(value)) return false
    return super.accepts(value)
  }

  private beginsWithHost(value: string): boolean {
    if (this.allowNamed && /^[^-]/.test(value)) return true
    const withoutProtocol = value.replace(/^(https?|ftps?):\/\//i, '')
    return hostPattern.test(withoutProtocol) || (this.allowLocal && /^localhost/i.test(withoutProtocol))
  }
}

/**
 * Matches the beginning of a host: a domain with two or more labels; a digit, because every IPv4 address starts with
 * one; or an IPv6 address of eight groups, the last two of which can be an IPv4 address. What follows isn't checked.
 */
const hostPattern =
  /^(([a-z\d]([a-z\d-]{0,61}[a-z\d])?\.)+[a-z]|\d|([\da-f]{1,4}:){6}([\da-f]{1,4}:[\da-f]|\d{1,3}(\.\d{1,3}){3}))/i
