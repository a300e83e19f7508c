import type Handle from 'toolkit/Handle'
import { listen } from 'toolkit/Handle'

/** Milliseconds; each delay is twice as long as the one before. */
const defaultDelays = { first: 4000, max: 60_000 }

/** Tries again after a server has failed: after increasing delays, and as soon as the browser is back online. */
export default class Retry {
  #delay: number
  #timer = 0
  #onlineListener: Handle | null = null

  constructor(
    private retry: () => void,
    private delays = defaultDelays,
  ) {
    this.#delay = delays.first
  }

  /** Call this after each failure. */
  schedule(): void {
    this.#clearTimer()
    this.#timer = window.setTimeout(() => {
      // Don't wait longer after failures that people cause by moving the map.
      this.#delay = Math.min(2 * this.#delay, this.delays.max)
      this.now()
    }, this.#delay)
    this.#onlineListener = listen(window, 'online', () => this.now())
  }

  /** Tries again now, if a retry is scheduled. */
  now(): void {
    if (!this.#timer) return
    this.#clearTimer()
    this.retry()
  }

  stop(): void {
    this.#clearTimer()
    this.#delay = this.delays.first
  }

  #clearTimer(): void {
    clearTimeout(this.#timer)
    this.#timer = 0
    this.#onlineListener?.remove()
    this.#onlineListener = null
  }
}
