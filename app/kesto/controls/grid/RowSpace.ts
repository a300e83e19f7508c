/** In pixels. Some browsers cut off elements that are higher. */
const highest = 15_000_000

/**
 * Positions the rows of a grid. If there are more than fit into the maximum height of an element, they move faster than
 * the scroll bar, so that all of them can be reached.
 */
export default class RowSpace {
  rowHeight = 30
  count = 0
  /** The visible height in pixels. */
  view = 0
  /** The scroll position. */
  position = 0

  get height(): number {
    return Math.min(highest, this.#length)
  }

  get #length(): number {
    return this.count * this.rowHeight
  }

  /** How many times faster the rows move than the page scrolls. */
  get #speed(): number {
    return this.#length > highest ? (this.#length - this.view) / (highest - this.view) : 1
  }

  /** The rows in view, and `more` on both sides. */
  inView(more = 0): { from: number; to: number } {
    const offset = this.position * this.#speed
    const from = Math.floor(offset / this.rowHeight) - more
    const to = Math.ceil((offset + this.view) / this.rowHeight) - 1 + more
    return { from: Math.max(0, from), to: Math.min(this.count - 1, to) }
  }

  topOf(index: number): number {
    return index * this.rowHeight - this.position * (this.#speed - 1)
  }

  /** The scroll position at which the whole row is visible. */
  positionFor(index: number): number {
    const top = this.topOf(index)
    const bottom = top + this.rowHeight - this.view
    if (top >= this.position && bottom <= this.position) return this.position
    const offset = top < this.position ? index * this.rowHeight : (index + 1) * this.rowHeight - this.view
    return offset / this.#speed
  }
}
