import Control from 'toolkit/Control'

/** Extra columns on both sides of the visible ones, so that the Tab key reaches the next one. */
const extraColumns = 2

/** Shows thousands of columns side by side. Only those in view are in the page. */
export default class Strip extends Control {
  #visibleColumns = new Map<number, HTMLElement>()

  constructor(
    private count: number,
    private width: number,
    private makeColumn: (index: number) => HTMLElement,
  ) {
    super({ baseClass: 'strip' })
    this.domNode.setAttribute('role', 'list')
    this.domNode.style.inlineSize = `${count * width}px`
  }

  /** Updates the columns when the parent element scrolls or changes its size. */
  override startup(): void {
    super.startup()
    const container = this.domNode.parentElement!
    this.watchSize(() => this.show(container), container)
    this.listen(container, 'scroll', () => this.show(container), { passive: true })
    this.show(container)
  }

  private show({ scrollLeft, clientWidth }: HTMLElement): void {
    const { count, width } = this
    const start = Math.abs(scrollLeft)
    const first = Math.max(0, Math.floor(start / width) - extraColumns)
    const last = Math.min(count - 1, Math.floor((start + clientWidth) / width) + extraColumns)
    for (const [index, column] of this.#visibleColumns) {
      if ((index >= first && index <= last) || column.contains(document.activeElement)) continue
      column.remove()
      this.#visibleColumns.delete(index)
    }
    for (let index = first; index <= last; index++)
      if (!this.#visibleColumns.has(index)) this.insertColumn(index)
  }

  /** Inserts a column in reading order, whichever way the user scrolls. */
  private insertColumn(index: number): void {
    const column = this.makeColumn(index)
    column.setAttribute('role', 'listitem')
    column.ariaSetSize = String(this.count)
    column.ariaPosInSet = String(index + 1)
    column.style.insetInlineStart = `${index * this.width}px`
    const next = Math.min(...[...this.#visibleColumns.keys()].filter((other) => other > index))
    this.domNode.insertBefore(column, this.#visibleColumns.get(next) ?? null)
    this.#visibleColumns.set(index, column)
  }
}
