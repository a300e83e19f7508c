import config from '../config'

/** Milliseconds for which a server may send nothing while tiles are awaited. */
const patience = 10_000

/**
 * Tiles on their way from one server. A browser waits for a picture as long as the server likes, and the tiles of
 * other layers wait with it; so all are given up when none has come for a while.
 */
export default class AwaitedTiles {
  #images = new Set<HTMLImageElement>()
  #timer = 0

  add(image: HTMLImageElement): void {
    this.#images.add(image)
    if (this.#images.size === 1) this.#wait()
    const ended = () => {
      if (this.#images.delete(image)) this.#wait()
    }
    for (const type of ['load', 'error']) image.addEventListener(type, ended, { once: true })
  }

  #wait(): void {
    clearTimeout(this.#timer)
    if (!this.#images.size) return
    const limit = Math.min(patience, config.defaults.io.timeout)
    this.#timer = window.setTimeout(() => this.#giveUp(), limit)
  }

  #giveUp(): void {
    const images = [...this.#images]
    this.#images.clear()
    // What is no picture fails at once, and ends the request. One that has come may be drawn before it says so.
    for (const image of images) if (!image.complete) image.src = 'data:,'
  }
}
