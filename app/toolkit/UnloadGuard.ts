import confirmUnload from './confirmUnload'
import type Handle from './Handle'

/** Makes the browser ask before it closes the page, as long as the owner has something that would be lost. */
export default class UnloadGuard implements Handle {
  #handle: Handle | null = null

  get isActive(): boolean {
    return !!this.#handle
  }

  setActive(isNeeded = true): void {
    if (isNeeded) this.#handle ??= confirmUnload()
    else this.remove()
  }

  remove(): void {
    this.#handle?.remove()
    this.#handle = null
  }
}
