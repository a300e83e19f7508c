import Control from 'toolkit/Control'

/** Pixels between a cell's picture and its tip, and between a tip and the window's edge. */
const gap = 5

/** Says in full what a cell stands for, while the mouse or the keyboard is on it. */
export default class CellTip extends Control {
  constructor(
    picker: HTMLElement,
    /** Empty where there is nothing to say. */
    private textOf: (cell: HTMLElement) => string,
  ) {
    super({ template: '<div class="tooltip" popover="manual" aria-hidden="true"></div>' })
    this.placeAt(picker)
    this.listen(picker, 'pointerover', ({ target, pointerType }) => {
      if (pointerType === 'mouse') this.#showFor(target)
    })
    this.listen(picker, 'focusin', ({ target }) => {
      // It would cover the next row for no more than the label says.
      const cell = target as HTMLElement
      if (this.textOf(cell) !== cell.textContent!.trim()) this.#showFor(cell)
    })
    for (const event of ['pointerleave', 'focusout', 'scroll']) this.listen(picker, event, () => this.hide())
  }

  hide(): void {
    if (this.domNode.matches(':popover-open')) this.domNode.hidePopover()
  }

  #showFor(target: EventTarget | null): void {
    const cell = (target as Element).closest<HTMLElement>('.cell')
    const text = cell && this.textOf(cell)
    if (text) this.#show(text, cell.firstElementChild!)
    else this.hide()
  }

  #show(text: string, item: Element): void {
    const { domNode } = this
    domNode.textContent = text
    if (!domNode.matches(':popover-open')) domNode.showPopover()
    const { left, right, top, bottom } = item.getBoundingClientRect()
    const { offsetWidth: width, offsetHeight: height, style } = domNode
    const { clientWidth, clientHeight } = document.documentElement
    const start = getComputedStyle(item).direction === 'rtl' ? right - width : left
    style.left = `${Math.max(gap, Math.min(start, clientWidth - width - gap))}px`
    const isLow = bottom + gap + height > clientHeight
    style.top = `${isLow ? top - gap - height : bottom + gap}px`
  }
}
