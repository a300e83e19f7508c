/** The list below a text box. The focus stays in the box, whose `aria-activedescendant` is the active option. */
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

  /** Activates the next or previous option. After the last and before the first one, none is active. */
  step(by: 1 | -1): void {
    const options = [null, ...this.list.querySelectorAll<HTMLElement>('[role=option]')]
    this.activate(options.at((options.indexOf(this.#active) + by) % options.length)!)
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
