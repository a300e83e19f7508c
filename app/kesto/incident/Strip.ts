import Control from 'toolkit/Control'

/** Columns beside those in sight, so that the tab key finds the next one. */
const spare = 2

/** Thousands of columns side by side, of which only those in sight stand in the page. */
export default class Strip extends Control {
  #shown = new Map<number, HTMLElement>()

  constructor(
    private count: number,
    private width: number,
    private makeColumn: (index: number) => HTMLElement,
  ) {
    super({ baseClass: 'strip' })
    this.domNode.setAttribute('role', 'list')
    this.domNode.style.inlineSize = `${count * width}px`
  }

  /** Follows the element that scrolls it. */
  override startup(): void {
    super.startup()
    const frame = this.domNode.parentElement!
    this.watchSize(() => this.show(frame), frame)
    this.listen(frame, 'scroll', () => this.show(frame), { passive: true })
    this.show(frame)
  }

  private show({ scrollLeft, clientWidth }: HTMLElement): void {
    const { count, width } = this
    const start = Math.abs(scrollLeft)
    const first = Math.max(0, Math.floor(start / width) - spare)
    const last = Math.min(count - 1, Math.floor((start + clientWidth) / width) + spare)
    for (const [index, column] of this.#shown) {
      if ((index >= first && index <= last) || column.contains(document.activeElement)) continue
      column.remove()
      this.#shown.delete(index)
    }
    for (let index = first; index <= last; index++) if (!this.#shown.has(index)) this.place(index)
  }

  /** In the order in which they are read, whichever way somebody scrolls. */
  private place(index: number): void {
    const column = this.makeColumn(index)
    column.setAttribute('role', 'listitem')
    column.ariaSetSize = String(this.count)
    column.ariaPosInSet = String(index + 1)
    column.style.insetInlineStart = `${index * this.width}px`
    const next = Math.min(...[...this.#shown.keys()].filter((other) => other > index))
    this.domNode.insertBefore(column, this.#shown.get(next) ?? null)
    this.#shown.set(index, column)
  }
}
