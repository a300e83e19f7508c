import Control from './Control'

interface Options {
  target: HTMLElement
  minWidth: number
  minHeight: number
  /** Called with the new size after an arrow key or at the end of a drag; until then, an outline shows it. */
  onResize(size: { w: number; h: number }): void
  label?: string
}

/** A handle in an element's corner that resizes the element, by pointer or arrow keys. */
export default class ResizeHandle extends Control {
  #outline?: HTMLElement

  constructor(private options: Options) {
    super({ template: '<button type="button" class="toolkit-resize-handle"></button>' })
    this.domNode.ariaLabel = options.label ?? ''
    this.placeAt(options.target)
    this.listen(this.domNode, 'pointerdown', (event) => this.start(event))
    this.listen(this.domNode, 'keydown', (event) => this.onKey(event))
  }

  private start(event: PointerEvent): void {
    if (event.button !== 0) return
    event.preventDefault()
    event.stopPropagation()
    const { target } = this.options
    const box = target.getBoundingClientRect()
    const sign = getComputedStyle(target).direction === 'rtl' ? -1 : 1
    const sizeAt = (at: PointerEvent) =>
      this.limit(box.width + (at.clientX - event.clientX) * sign, box.height + at.clientY - event.clientY)
    this.domNode.setPointerCapture(event.pointerId)
    const abort = new AbortController()
    const end = () => {
      abort.abort()
      this.#outline?.remove()
    }
    const on = (type: string, listener: (event: PointerEvent) => void) =>
      this.domNode.addEventListener(type, listener as EventListener, { signal: abort.signal })
    on('pointermove', (at) => {
      const { w, h } = sizeAt(at)
      this.outline(sign < 0 ? box.right - w : box.left, box.top, w, h)
    })
    on('pointerup', (at) => {
      end()
      this.options.onResize(sizeAt(at))
    })
    on('pointercancel', end)
  }

  private onKey(event: KeyboardEvent): void {
    const step = { ArrowRight: [20, 0], ArrowLeft: [-20, 0], ArrowDown: [0, 20], ArrowUp: [0, -20] }[
      event.key
    ]
    if (!step) return
    event.preventDefault()
    const { target } = this.options
    const sign = getComputedStyle(target).direction === 'rtl' ? -1 : 1
    this.options.onResize(this.limit(target.offsetWidth + step[0]! * sign, target.offsetHeight + step[1]!))
  }

  private limit(w: number, h: number): { w: number; h: number } {
    return {
      w: Math.max(this.options.minWidth, Math.round(w)),
      h: Math.max(this.options.minHeight, Math.round(h)),
    }
  }

  private outline(left: number, top: number, width: number, height: number): void {
    this.#outline ??= document.createElement('div')
    this.#outline.className = 'toolkit-resize-outline'
    const px = { left, top, width, height }
    for (const [name, value] of Object.entries(px)) this.#outline.style.setProperty(name, `${value}px`)
    if (!this.#outline.isConnected) document.body.append(this.#outline)
  }

  override destroy(): void {
    this.#outline?.remove()
    super.destroy()
  }
}
