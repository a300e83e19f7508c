import './css/loading.css'
import coverSiblings from './coverSiblings'
import type Handle from './Handle'
import make from './make'

/** What is said while something loads and when it fails. A page in another language puts its own texts here. */
export const loadingTexts = {
  loading: 'Loading',
  slow: 'This is taking longer than usual.',
  failed: 'This could not be loaded.',
  tryAgain: 'Try again',
}

/** Milliseconds: what comes sooner needs no sign, and who has waited this long is offered another try. */
const patience = { sign: 200, offer: 12_000 }

/**
 * Fills a place of the page with what takes time: asks, says that it is on its way, shows the answer or why
 * there is none, with a button to try again. An answer that comes after `end` or another `run` counts no more.
 */
export default class Loading<T = unknown> {
  /** Shown, with nothing left to try again. */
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

  /** Stops asking, and takes away what was said of it. */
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
    // Who pressed the button goes on where the answer will stand.
    if (hadFocus) {
      this.place.tabIndex = -1
      this.place.focus({ preventScroll: true })
    }
  }
}

/** What a program says when an answer is none that it knows is of no use to the user. */
function reasonOf(error: unknown): string | undefined {
  const isOfProgram = error instanceof TypeError || error instanceof SyntaxError
  return isOfProgram ? undefined : (error as Error | undefined)?.message
}
