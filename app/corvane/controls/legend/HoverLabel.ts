import make from 'toolkit/make'

/** Milliseconds that the mouse has to rest before the label appears. */
const delay = 500
/** Pixels between the mouse and the label. */
const gap = 15

/** A label that appears next to the mouse while it rests on a layer's symbols. */
export default class HoverLabel {
  #node: HTMLElement | null = null
  #timer = 0

  constructor(private id: string) {}

  watch(element: HTMLElement, text: string): void {
    element.addEventListener('mousemove', ({ clientX, clientY }) => {
      this.hide()
      this.#timer = window.setTimeout(() => this.#show(text, clientX, clientY), delay)
    })
    element.addEventListener('mouseleave', () => this.hide())
  }

  hide(): void {
    clearTimeout(this.#timer)
    this.#node?.remove()
  }

  #show(text: string, x: number, y: number): void {
    this.#node ??= make('div', 'corvaneLegendHoverLabel', { id: `${this.id}_hoverLabel` })
    this.#node.replaceChildren(make('span', '', { textContent: text }))
    this.#node.style.cssText = `top: ${y}px; left: ${x + gap}px`
    document.body.append(this.#node)
  }
}
