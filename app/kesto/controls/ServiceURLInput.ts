import readDescription from 'corvane/readDescription'
import { withoutQuery } from 'corvane/urlUtils'
import make from 'toolkit/make'
import ValidationTextBox, { type TextBoxOptions } from 'toolkit/ValidationTextBox'
import { removeSuffixSlashes } from '../utils/texts'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import './css/serviceURLInput.css'

type Status = 'validating' | 'valid' | 'invalid'

/** What a service answered about itself, and the address that was asked. */
// biome-ignore lint/suspicious/noExplicitAny: every kind of service describes itself in its own way
export interface ServiceAnswer<T = any> {
  url: string
  data: T
}

export interface ServiceURLInputOptions extends TextBoxOptions, WidgetOptions {
  /** False: nothing is asked of the address. */
  verify?: boolean
  placeHolder?: string
}

/** A text box that asks each address that it gets whether there is a service. */
export default class ServiceURLInput extends ValidationTextBox {
  declaredClass = 'kesto.controls.ServiceURLInput'
  #status: Status | null = null
  #asking?: AbortController
  #onFetch?: (answer: ServiceAnswer) => unknown
  #onError?: () => void

  constructor(options: ServiceURLInputOptions = {}, node?: HTMLElement | string | null) {
    super({ placeholder: options.placeHolder, ...options }, node)
    this.domNode.classList.add('kesto-serviceurl-input')
    applyWidgetOptions(this, options)
    this.inputNode.inputMode = 'url'
    this.inputNode.dir = 'ltr'
    for (const className of [
      'kesto-service-validating',
      'kesto-service-valid kesto-icon kesto-icon-check',
      'kesto-service-invalid kesto-icon kesto-icon-error',
    ])
      this.domNode.append(make('span', className))
    if (options.verify ?? true) this.on('change', ({ value }) => void this.verify(value.trim()))
    // A pasted address is whole: who goes on to OK finds the answer there.
    this.listen(this.inputNode, 'input', (event) => {
      if ((event as InputEvent).inputType === 'insertFromPaste') this.tell()
    })
    this.own({ remove: () => this.#asking?.abort() })
  }

  getStatus(): Status | null {
    return this.#status
  }

  /** A false result refuses the service. */
  onFetch(answer: ServiceAnswer): unknown {
    return this.#onFetch ? this.#onFetch(answer) : answer
  }

  /** Told whenever a change ends with an address that won't do. */
  onFetchError(): void {
    this.#onError?.()
  }

  /** Judges the answers in place of the functions set before. */
  setProcessFunction(
    onFetch?: ((answer: ServiceAnswer) => unknown) | null,
    onError?: (() => void) | null,
  ): void {
    this.#onFetch = onFetch ?? undefined
    this.#onError = onError ?? undefined
  }

  get placeHolder(): string {
    return this.inputNode.placeholder
  }

  set placeHolder(text: string) {
    this.inputNode.placeholder = text
  }

  /** A service that was out of reach may be back by now. */
  override reportValidity(): boolean {
    const isValid = super.reportValidity()
    if (this.#status === 'invalid') void this.verify(this.value.trim()).then(() => this.validate())
    return isValid
  }

  protected override accepts(value: string): boolean {
    return this.#status !== 'invalid' && super.accepts(value)
  }

  /** An address typed later makes the answer to this one meaningless. */
  private async verify(url: string): Promise<void> {
    this.#asking?.abort()
    const { signal } = (this.#asking = new AbortController())
    this.show('validating')
    const isValid = url !== '' && (await this.ask(url, signal))
    if (signal.aborted) return
    this.show(isValid ? 'valid' : 'invalid')
    if (!isValid) this.onFetchError()
  }

  private async ask(url: string, signal: AbortSignal): Promise<boolean> {
    try {
      const data = await readDescription(removeSuffixSlashes(url), { signal })
      return !signal.aborted && !!(await this.onFetch({ url, data }))
    } catch (error) {
      if (!signal.aborted) console.warn(`There is no usable service at ${withoutQuery(url)}.`, error)
      return false
    }
  }

  private show(status: Status): void {
    const name = (of: Status | null) => `kesto-serviceurl-input-${of}`
    this.domNode.classList.remove(name(this.#status))
    this.domNode.classList.add(name(status))
    this.#status = status
    this.inputNode.ariaInvalid = String(status === 'invalid')
    this.inputNode.ariaBusy = String(status === 'validating')
  }
}
