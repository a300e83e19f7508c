/**
 * Positions the rows of a grid. If there are more than fit into the maximum height of an element, they move faster than
 * the scroll bar, so that all of them can be reached.
 */
export default class RowLayout {
  rowHeight = 30
  count = 0
  /** The visible height in pixels. */
  viewHeight = 0
  /** The scroll position. */
  position = 0
  /**
   * In pixels. Some browsers cut off taller elements. Chrome's limit is in physical pixels. If the user zooms the page,
   * `#maxHeight` stays the same. Otherwise, the rows would move.
   */
  #maxHeight = Math.min(15_000_000, 33_000_000 / devicePixelRatio)

  get height(): number {
    return Math.min(this.#maxHeight, this.#totalHeight)
  }

  get #totalHeight(): number {
    return this.count * this.rowHeight
  }

  /** How many times faster the rows move than the page scrolls. */
  get #speed(): number {
    return this.#totalHeight > this.#maxHeight
      ? (this.#totalHeight - this.viewHeight) / (this.#maxHeight - this.viewHeight)
      : 1
  }

  /** The rows in view, and `extraRows` on both sides. */
  getVisibleRange(extraRows = 0): { from: number; to: number } {
    const offset = this.position * this.#speed
    const from = Math.floor(offset / this.rowHeight) - extraRows
    const to = Math.ceil((offset + this.viewHeight) / this.rowHeight) - 1 + extraRows
    return { from: Math.max(0, from), to: Math.min(this.count - 1, to) }
  }

  topOf(index: number): number {
    return index * this.rowHeight - this.position * (this.#speed - 1)
  }

  /** The scroll position at which the whole row is visible. */
  positionFor(index: number): number {
    const top = this.topOf(index)
    const bottom = top + this.rowHeight - this.viewHeight
    if (top >= this.position && bottom <= this.position) return this.position
    const offset =
      top < this.position ? index * this.rowHeight : (index + 1) * this.rowHeight - this.viewHeight
    return offset / this.#speed
  }
}
