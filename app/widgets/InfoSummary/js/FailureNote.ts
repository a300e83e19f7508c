import Retry from 'corvane/layers/Retry'
import showFailure from 'kesto/utils/showFailure'
import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import { stripHTML } from 'toolkit/html'
import { locale } from 'toolkit/i18n'
import type texts from '../nls/strings.json'
import type { Entry } from './Entry'

/** Milliseconds after which a pending layer is reported as outdated. It can still arrive later. */
const patience = 12_000

/** Lists layers that aren't up to date. Retries after a while, or at once when the user clicks the button. */
export default class FailureNote extends Evented<{ tryAgain: [] }> implements Handle {
  /** The affected entries, by what failed. */
  #missing = new Map<unknown, Entry[]>()
  #told = ''
  /** Retries automatically, because there may be no one to click the button. */
  #retry = new Retry(() => {
    this.#isRetrying = false
    this.emit('tryAgain')
  })
  #isRetrying = false

  constructor(
    private nls: typeof texts,
    private node: HTMLElement,
  ) {
    super()
  }

  remove(): void {
    this.#retry.stop()
  }

  /** Runs something that entries depend on, and lists them as outdated until it has succeeded. Never rejects. */
  async attempt(
    what: unknown,
    entries: Entry[],
    run: () => Promise<void>,
    signal: AbortSignal,
  ): Promise<void> {
    const miss = () => signal.aborted || this.tell(what, entries)
    const timer = setTimeout(miss, patience)
    try {
      await run()
      if (!signal.aborted) this.tell(what, [])
    } catch (error) {
      if (signal.aborted) return
      console.error('A layer of the summary is not up to date.', error)
      miss()
      // Schedule a single retry for all that fail together.
      if (!this.#isRetrying) this.#retry.schedule()
      this.#isRetrying = true
    } finally {
      clearTimeout(timer)
    }
  }

  clear(): void {
    this.#missing.clear()
    this.show()
  }

  tell(what: unknown, entries: Entry[]): void {
    if (entries.length) this.#missing.set(what, entries)
    else this.#missing.delete(what)
    this.show()
  }

  private show(): void {
    if (!this.#missing.size) {
      this.#retry.stop()
      this.#isRetrying = false
    }
    const labels = [...this.#missing.values()].flat().map(({ record }) => record.label || record.layer)
    const layers = new Intl.ListFormat(locale.current).format(new Set(labels.map(stripHTML)))
    const text = layers && this.nls.failed.replace('${layers}', () => layers)
    // If the text hasn't changed, don't replace the button, because the user may be about to click it.
    if (text !== this.#told) showFailure(this.node, text, () => this.emit('tryAgain'))
    this.#told = text
  }
}
