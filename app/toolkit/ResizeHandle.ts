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
    const sizeAt = (pointer: PointerEvent) =>
      this.clampSize(
        box.width + (pointer.clientX - event.clientX) * sign,
        box.height + pointer.clientY - event.clientY,
      )
    this.domNode.setPointerCapture(event.pointerId)
    const controller = new AbortController()
    const end = () => {
      controller.abort()
      this.#outline?.remove()
    }
    const on = (type: string, listener: (event: PointerEvent) => void) =>
      this.domNode.addEventListener(type, listener as EventListener, { signal: controller.signal })
    on('pointermove', (moveEvent) => {
      const { w, h } = sizeAt(moveEvent)
      this.showOutline(sign < 0 ? box.right - w : box.left, box.top, w, h)
    })
    on('pointerup', (endEvent) => {
      end()
      this.options.onResize(sizeAt(endEvent))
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
    this.options.onResize(
      this.clampSize(target.offsetWidth + step[0]! * sign, target.offsetHeight + step[1]!),
    )
  }

  private clampSize(w: number, h: number): { w: number; h: number } {
    return {
      w: Math.max(this.options.minWidth, Math.round(w)),
      h: Math.max(this.options.minHeight, Math.round(h)),
    }
  }

  private showOutline(left: number, top: number, width: number, height: number): void {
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
