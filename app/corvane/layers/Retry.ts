import type Handle from 'toolkit/Handle'
import { listen } from 'toolkit/Handle'

/** Milliseconds; each pause is twice as long as the one before. */
const usual = { first: 4000, longest: 60_000 }

/** Tries again after a server has failed: after increasing pauses, and as soon as the browser is back online. */
export default class Retry {
  #pause: number
  #timer = 0
  #online: Handle | null = null

  constructor(
    private again: () => void,
    private pauses = usual,
  ) {
    this.#pause = pauses.first
  }

  /** Call this after each failure. */
  schedule(): void {
    this.#forget()
    this.#timer = window.setTimeout(() => this.now(), this.#pause)
    this.#online = listen(window, 'online', () => this.now())
    this.#pause = Math.min(2 * this.#pause, this.pauses.longest)
  }

  /** Tries again now, if a retry is scheduled. */
  now(): void {
    if (!this.#timer) return
    this.#forget()
    this.again()
  }

  stop(): void {
    this.#forget()
    this.#pause = this.pauses.first
  }

  #forget(): void {
    clearTimeout(this.#timer)
    this.#timer = 0
    this.#online?.remove()
    this.#online = null
  }
}
