/** Some browsers cut off what is higher than this, in pixels. */
const highest = 15_000_000

/** Where the rows of a grid stand. More than a page can hold are pushed together: the scroll bar reaches them all. */
export default class RowSpace {
  rowHeight = 30
  count = 0
  /** How much of the rows can be seen, in pixels. */
  view = 0
  /** Where the page is scrolled to. */
  position = 0

  get height(): number {
    return Math.min(highest, this.#length)
  }

  get #length(): number {
    return this.count * this.rowHeight
  }

  /** Rows pass so many times faster than the page scrolls. */
  get #speed(): number {
    return this.#length > highest ? (this.#length - this.view) / (highest - this.view) : 1
  }

  /** The rows in view, and so many more on both sides. */
  inView(more = 0): { from: number; to: number } {
    const offset = this.position * this.#speed
    const from = Math.floor(offset / this.rowHeight) - more
    const to = Math.ceil((offset + this.view) / this.rowHeight) - 1 + more
    return { from: Math.max(0, from), to: Math.min(this.count - 1, to) }
  }

  topOf(index: number): number {
    return index * this.rowHeight - this.position * (this.#speed - 1)
  }

  /** Where to scroll so that a row can be seen whole. */
  positionFor(index: number): number {
    const top = this.topOf(index)
    const bottom = top + this.rowHeight - this.view
    if (top >= this.position && bottom <= this.position) return this.position
    const offset = top < this.position ? index * this.rowHeight : (index + 1) * this.rowHeight - this.view
    return offset / this.#speed
  }
}
