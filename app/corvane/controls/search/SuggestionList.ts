/**
 * The list below a text box: the keyboard stays in the box, and the box names the option that the arrow keys are on.
 */
export default class SuggestionList {
  #active: HTMLElement | null = null

  constructor(
    private input: HTMLInputElement,
    private list: HTMLElement,
  ) {}

  get active(): HTMLElement | null {
    return this.#active
  }

  fill(content: HTMLElement[]): void {
    this.list.replaceChildren(...content)
    this.activate(null)
  }

  /** To the next option or the one before; beyond the last and the first lies the text box. */
  step(by: 1 | -1): void {
    const places = [null, ...this.list.querySelectorAll<HTMLElement>('[role=option]')]
    this.activate(places.at((places.indexOf(this.#active) + by) % places.length)!)
  }

  activate(option: HTMLElement | null): void {
    if (this.#active) this.#active.ariaSelected = 'false'
    this.#active = option
    if (option) {
      option.ariaSelected = 'true'
      option.scrollIntoView({ block: 'nearest' })
      this.input.setAttribute('aria-activedescendant', option.id)
    } else this.input.removeAttribute('aria-activedescendant')
  }
}
