import readDescription from 'corvane/readDescription'
import { withoutQuery } from 'corvane/urlUtils'
import make from 'toolkit/make'
import ValidationTextBox, { type TextBoxOptions } from 'toolkit/ValidationTextBox'
import { removeSuffixSlashes } from '../utils/texts'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import './css/serviceURLInput.css'

type Status = 'validating' | 'valid' | 'invalid'

/** A service's description, and the URL that it came from. */
// biome-ignore lint/suspicious/noExplicitAny: each kind of service has a different description
export interface ServiceResponse<T = any> {
  url: string
  data: T
}

export interface ServiceURLInputOptions extends TextBoxOptions, WidgetOptions {
  /** `false` accepts URLs without a request. */
  verify?: boolean
  placeHolder?: string
}

/** A text box that checks whether there is a service at each URL that is entered. */
export default class ServiceURLInput extends ValidationTextBox {
  declaredClass = 'kesto.controls.ServiceURLInput'
  #status: Status | null = null
  #pendingRequest?: AbortController
  #onFetch?: (response: ServiceResponse) => unknown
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
    // A pasted URL is complete, so check it at once. The result is then there when the user clicks OK.
    this.listen(this.inputNode, 'input', (event) => {
      if ((event as InputEvent).inputType === 'insertFromPaste') this.reportChange()
    })
    this.own({ remove: () => this.#pendingRequest?.abort() })
  }

  getStatus(): Status | null {
    return this.#status
  }

  /** A false result rejects the service. */
  onFetch(response: ServiceResponse): unknown {
    return this.#onFetch ? this.#onFetch(response) : response
  }

  /** Called whenever the user changes the URL to one that can't be used. */
  onFetchError(): void {
    this.#onError?.()
  }

  /** Replaces the functions that check the response and handle failures. */
  setProcessFunction(
    onFetch?: ((response: ServiceResponse) => unknown) | null,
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

  /** If the service failed, also checks it again, because it may be available by now. */
  override reportValidity(): boolean {
    const isValid = super.reportValidity()
    if (this.#status === 'invalid') void this.verify(this.value.trim()).then(() => this.validate())
    return isValid
  }

  protected override accepts(value: string): boolean {
    return this.#status !== 'invalid' && super.accepts(value)
  }

  /** Ignores the response if the URL changes in the meantime. */
  private async verify(url: string): Promise<void> {
    this.#pendingRequest?.abort()
    const { signal } = (this.#pendingRequest = new AbortController())
    this.showStatus('validating')
    const isValid = url !== '' && (await this.isAvailable(url, signal))
    if (signal.aborted) return
    this.showStatus(isValid ? 'valid' : 'invalid')
    if (!isValid) this.onFetchError()
  }

  private async isAvailable(url: string, signal: AbortSignal): Promise<boolean> {
    try {
      const data = await readDescription(removeSuffixSlashes(url), { signal })
      return !signal.aborted && !!(await this.onFetch({ url, data }))
    } catch (error) {
      if (!signal.aborted) console.warn(`There is no usable service at ${withoutQuery(url)}.`, error)
      return false
    }
  }

  private showStatus(status: Status): void {
    const toClassName = (state: Status | null) => `kesto-serviceurl-input-${state}`
    this.domNode.classList.remove(toClassName(this.#status))
    this.domNode.classList.add(toClassName(status))
    this.#status = status
    this.inputNode.ariaInvalid = String(status === 'invalid')
    this.inputNode.ariaBusy = String(status === 'validating')
  }
}
