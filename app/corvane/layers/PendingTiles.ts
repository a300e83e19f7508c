import config from '../config'

/** Milliseconds without any new tile before all pending ones are canceled. */
const idleTimeout = 10_000

/**
 * The tiles that a layer is loading. A browser waits for an image as long as the server likes, and the tiles of other
 * layers wait, too. So if no tile arrives for a while, all pending ones are canceled.
 */
export default class PendingTiles {
  #images = new Set<HTMLImageElement>()
  #timer = 0

  add(image: HTMLImageElement): void {
    this.#images.add(image)
    if (this.#images.size === 1) this.#restartTimer()
    const finish = () => {
      if (this.#images.delete(image)) this.#restartTimer()
    }
    for (const type of ['load', 'error']) image.addEventListener(type, finish, { once: true })
  }

  #restartTimer(): void {
    clearTimeout(this.#timer)
    if (!this.#images.size) return
    const timeout = Math.min(idleTimeout, config.defaults.io.timeout)
    this.#timer = window.setTimeout(() => this.#cancelAll(), timeout)
  }

  #cancelAll(): void {
    const images = [...this.#images]
    this.#images.clear()
    // `data:,` isn't an image, so it fails and ends the request. Keep complete images: they may be drawn before "load".
    for (const image of images) if (!image.complete) image.src = 'data:,'
  }
}
