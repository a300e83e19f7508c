import type ScreenPoint from '../geometry/ScreenPoint'

/** The box that the user draws on the map to zoom to it. */
export default class RubberBand {
  #node = document.createElement('div')
  #box = new DOMRect()

  constructor(
    surface: HTMLElement,
    private start: ScreenPoint,
  ) {
    this.#node.className = 'corvane-rubber-band'
    surface.append(this.#node)
  }

  stretch({ x, y }: ScreenPoint): void {
    const { start } = this
    this.#box = new DOMRect(
      Math.min(x, start.x),
      Math.min(y, start.y),
      Math.abs(x - start.x),
      Math.abs(y - start.y),
    )
    const { left, top, width, height } = this.#box
    Object.assign(this.#node.style, {
      left: `${left}px`,
      top: `${top}px`,
      width: `${width}px`,
      height: `${height}px`,
    })
  }

  /** Removes the element and returns the box in map pixels. */
  destroy(): DOMRectReadOnly {
    this.#node.remove()
    return this.#box
  }
}
