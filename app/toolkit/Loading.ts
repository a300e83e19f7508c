import './css/loading.css'
import coverSiblings from './coverSiblings'
import type Handle from './Handle'
import make from './make'

/** Texts shown while something loads, and after it has failed. Pages in other languages replace them. */
export const loadingTexts = {
  loading: 'Loading',
  slow: 'This is taking longer than usual.',
  failed: 'This could not be loaded.',
  tryAgain: 'Try again',
}

/** Milliseconds until "Loading" appears, and until the user can try again. */
const patience = { sign: 200, offer: 12_000 }

/**
 * Loads something into a place on the page: shows that it is loading, then the result, or the error with a button to
 * try again. Results that arrive after `end` or another `run` are ignored.
 */
export default class Loading<T = unknown> {
  /** Whether the result has been shown. This stays false after a failure, because the user may try again. */
  isOver = false
  #asked: AbortController | undefined
  #notice: HTMLElement | undefined
  #cover: Handle | undefined
  #timers: ReturnType<typeof setTimeout>[] = []

  constructor(
    private place: HTMLElement,
    private ask: (signal: AbortSignal) => T | Promise<T>,
    private show: (answer: T) => void,
  ) {}

  async run(): Promise<void> {
    this.end()
    const { signal } = (this.#asked = new AbortController())
    const { loading, slow } = loadingTexts
    this.place.ariaBusy = 'true'
    this.#timers = [
      setTimeout(() => this.tell('status', loading), patience.sign),
      setTimeout(() => this.tell('status', slow, true), patience.offer),
    ]
    try {
      const answer = await this.ask(signal)
      if (signal.aborted) return
      this.clear()
      this.isOver = true
      this.show(answer)
    } catch (error) {
      if (signal.aborted) return
      console.error(error)
      this.clear()
      this.tell('alert', reasonOf(error) || loadingTexts.failed, true)
    }
  }

  /** Cancels the request, and removes its notice. */
  end(): void {
    this.#asked?.abort()
    this.clear()
  }

  private tell(role: 'status' | 'alert', text: string, canTryAgain = false): void {
    const notice = make('div', 'toolkit-loading', { role })
    notice.append(make('p', '', { textContent: text }))
    if (canTryAgain) {
      const { tryAgain } = loadingTexts
      notice.append(make('button', '', { type: 'button', textContent: tryAgain, onclick: () => this.run() }))
    }
    this.#notice?.remove()
    this.#notice = notice
    this.place.classList.add('toolkit-loads')
    this.place.append(notice)
    this.#cover ??= coverSiblings(notice)
  }

  private clear(): void {
    for (const timer of this.#timers) clearTimeout(timer)
    const hadFocus = this.#notice?.contains(document.activeElement)
    this.#notice?.remove()
    this.#notice = undefined
    this.#cover?.remove()
    this.#cover = undefined
    this.place.classList.remove('toolkit-loads')
    this.place.ariaBusy = null
    // After a click on "Try again", keep the focus where the result will appear.
    if (hadFocus) {
      this.place.tabIndex = -1
      this.place.focus({ preventScroll: true })
    }
  }
}

/** Hides the messages of programming errors, which don't help the user. */
function reasonOf(error: unknown): string | undefined {
  const isOfProgram = error instanceof TypeError || error instanceof SyntaxError
  return isOfProgram ? undefined : (error as Error | undefined)?.message
}
