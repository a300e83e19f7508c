import type Handle from './Handle'
import keepPage from './keepPage'

/** Makes the browser ask before it closes the page, as long as the owner has something that would be lost. */
export default class PageKeeper implements Handle {
  #page: Handle | null = null

  get keeps(): boolean {
    return !!this.#page
  }

  keep(isNeeded = true): void {
    if (isNeeded) this.#page ??= keepPage()
    else this.remove()
  }

  remove(): void {
    this.#page?.remove()
    this.#page = null
  }
}
