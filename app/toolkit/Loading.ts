import './css/loading.css'
import type Handle from './Handle'
import make from './make'
import makeSiblingsInert from './makeSiblingsInert'

/** Texts shown while something loads, and after it has failed. Pages in other languages replace them. */
export const loadingTexts = {
  loading: 'Loading',
  slow: 'This is taking longer than usual.',
  failed: 'This could not be loaded.',
  tryAgain: 'Try again',
}

/** Milliseconds until "Loading" appears, and until the user can try again. */
const delays = { notice: 200, retry: 12_000 }

/**
 * Loads something into a container: shows that it is loading, then the result, or the error with a button to try again.
 * Results that arrive after `end` or another `run` are ignored.
 */
export default class Loading<T = unknown> {
  /** Whether the result has been shown. This stays false after a failure, because the user may try again. */
  isLoaded = false
  #controller: AbortController | undefined
  #notice: HTMLElement | undefined
  #inertSiblings: Handle | undefined
  #timers: ReturnType<typeof setTimeout>[] = []

  constructor(
    private container: HTMLElement,
    private request: (signal: AbortSignal) => T | Promise<T>,
    private show: (result: T) => void,
  ) {}

  async run(): Promise<void> {
    this.end()
    const { signal } = (this.#controller = new AbortController())
    const { loading, slow } = loadingTexts
    this.container.ariaBusy = 'true'
    this.#timers = [
      setTimeout(() => this.showNotice('status', loading), delays.notice),
      setTimeout(() => this.showNotice('status', slow, true), delays.retry),
    ]
    try {
      const result = await this.request(signal)
      if (signal.aborted) return
      this.clear()
      this.isLoaded = true
      this.show(result)
    } catch (error) {
      if (signal.aborted) return
      console.error(error)
      this.clear()
      this.showNotice('alert', messageOf(error) || loadingTexts.failed, true)
    }
  }

  /** Cancels the request, and removes its notice. */
  end(): void {
    this.#controller?.abort()
    this.clear()
  }

  private showNotice(role: 'status' | 'alert', text: string, canRetry = false): void {
    const notice = make('div', 'toolkit-loading', { role })
    notice.append(make('p', '', { textContent: text }))
    if (canRetry) {
      const { tryAgain } = loadingTexts
      notice.append(make('button', '', { type: 'button', textContent: tryAgain, onclick: () => this.run() }))
    }
    this.#notice?.remove()
    this.#notice = notice
    this.container.classList.add('toolkit-loads')
    this.container.append(notice)
    this.#inertSiblings ??= makeSiblingsInert(notice)
  }

  private clear(): void {
    for (const timer of this.#timers) clearTimeout(timer)
    const hadFocus = this.#notice?.contains(document.activeElement)
    this.#notice?.remove()
    this.#notice = undefined
    this.#inertSiblings?.remove()
    this.#inertSiblings = undefined
    this.container.classList.remove('toolkit-loads')
    this.container.ariaBusy = null
    // After a click on "Try again", keep the focus where the result will appear.
    if (hadFocus) {
      this.container.tabIndex = -1
      this.container.focus({ preventScroll: true })
    }
  }
}

/** Hides the messages of programming errors, which don't help the user. */
function messageOf(error: unknown): string | undefined {
  const isProgrammingError = error instanceof TypeError || error instanceof SyntaxError
  return isProgrammingError ? undefined : (error as Error | undefined)?.message
}
