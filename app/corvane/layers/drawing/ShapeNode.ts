import type Drawing from './Drawing'
import type DrawnShape from './DrawnShape'

/** Offers what callers need from a DOM element, because a shape on a canvas has none. */
export default class ShapeNode {
  /** `cursor` shows while the pointer is over the shape. */
  readonly style = { cursor: '' }

  constructor(
    private shape: DrawnShape,
    private drawing: Drawing,
  ) {}

  /** The shape's bounding box in the browser window. */
  getBoundingClientRect(): DOMRect {
    const corners = this.shape.getTransformedBoundingBox()
    const [xs, ys] = [corners.map(({ x }) => x), corners.map(({ y }) => y)]
    const [left, top] = [Math.min(...xs), Math.min(...ys)]
    const elementBox = this.drawing.element.getBoundingClientRect()
    return new DOMRect(
      left + elementBox.left,
      top + elementBox.top,
      Math.max(...xs) - left,
      Math.max(...ys) - top,
    )
  }
}
