import ValidationTextBox, { type TextBoxOptions } from 'toolkit/ValidationTextBox'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'

export interface URLInputOptions extends TextBoxOptions, WidgetOptions {
  /** The address must lead to a REST services directory. */
  rest?: boolean
  /** A bare host name counts as a host. */
  allowNamed?: boolean
  /** "localhost" counts as a host. */
  allowLocal?: boolean
}

/** A text box for the addresses of services. */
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

  /** A member by its name, as widgets from elsewhere ask for it. */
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
    const address = value.replace(/^(https?|ftps?):\/\//i, '')
    return hosts.test(address) || (this.allowLocal && /^localhost/i.test(address))
  }
}

/**
 * A domain of two or more labels; a number, with which every notation of an IP address begins; six or eight
 * groups of an IPv6 address. Only the beginning of a value is looked at, so the shortest form stands for all.
 */
const hosts =
  /^(([a-z\d]([a-z\d-]{0,61}[a-z\d])?\.)+[a-z]|\d|([\da-f]{1,4}:){6}([\da-f]{1,4}:[\da-f]|\d{1,3}(\.\d{1,3}){3}))/i
