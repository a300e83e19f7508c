import Retry from 'corvane/layers/Retry'
import showFailure from 'kesto/utils/showFailure'
import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import { stripHTML } from 'toolkit/html'
import { locale } from 'toolkit/i18n'
import type texts from '../nls/strings.json'
import type { Entry } from './Entry'

/** Milliseconds after which a pending layer is reported as outdated. It can still arrive later. */
const reportDelay = 12_000

/** Lists layers that aren't up to date. Retries after a while, or at once when the user clicks the button. */
export default class FailureNote extends Evented<{ tryAgain: [] }> implements Handle {
  /** The affected entries, by what failed. */
  #outdatedEntries = new Map<unknown, Entry[]>()
  #shownText = ''
  /** Retries automatically, because there may be no one to click the button. */
  #retry = new Retry(() => {
    this.#isRetryScheduled = false
    this.emit('tryAgain')
  })
  #isRetryScheduled = false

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
    key: unknown,
    entries: Entry[],
    task: () => Promise<void>,
    signal: AbortSignal,
  ): Promise<void> {
    const report = () => signal.aborted || this.setOutdated(key, entries)
    const timer = setTimeout(report, reportDelay)
    try {
      await task()
      if (!signal.aborted) this.setOutdated(key, [])
    } catch (error) {
      if (signal.aborted) return
      console.error('A layer of the summary is not up to date.', error)
      report()
      // Schedule a single retry for all that fail together.
      if (!this.#isRetryScheduled) this.#retry.schedule()
      this.#isRetryScheduled = true
    } finally {
      clearTimeout(timer)
    }
  }

  clear(): void {
    this.#outdatedEntries.clear()
    this.show()
  }

  setOutdated(key: unknown, entries: Entry[]): void {
    if (entries.length) this.#outdatedEntries.set(key, entries)
    else this.#outdatedEntries.delete(key)
    this.show()
  }

  private show(): void {
    if (!this.#outdatedEntries.size) {
      this.#retry.stop()
      this.#isRetryScheduled = false
    }
    const labels = [...this.#outdatedEntries.values()]
      .flat()
      .map(({ record }) => record.label || record.layer)
    const layers = new Intl.ListFormat(locale.current).format(new Set(labels.map(stripHTML)))
    const text = layers && this.nls.failed.replace('${layers}', () => layers)
    // If the text hasn't changed, don't replace the button, because the user may be about to click it.
    if (text !== this.#shownText) showFailure(this.node, text, () => this.emit('tryAgain'))
    this.#shownText = text
  }
}
