import Control from 'toolkit/Control'

/** Pixels between a cell's content and its tooltip, and between the tooltip and the edge of the window. */
const gap = 5

/** Shows the full text of a cell while the mouse is over it, or while it has the focus. */
export default class CellTip extends Control {
  constructor(
    picker: HTMLElement,
    /** Empty if there is nothing to show. */
    private getText: (cell: HTMLElement) => string,
  ) {
    super({ template: '<div class="tooltip" popover="manual" aria-hidden="true"></div>' })
    this.placeAt(picker)
    this.listen(picker, 'pointerover', ({ target, pointerType }) => {
      if (pointerType === 'mouse') this.#showFor(target)
    })
    this.listen(picker, 'focusin', ({ target }) => {
      // Don't cover the next row with a tooltip that only repeats the label.
      const cell = target as HTMLElement
      if (this.getText(cell) !== cell.textContent!.trim()) this.#showFor(cell)
    })
    for (const event of ['pointerleave', 'focusout', 'scroll']) this.listen(picker, event, () => this.hide())
  }

  hide(): void {
    if (this.domNode.matches(':popover-open')) this.domNode.hidePopover()
  }

  #showFor(target: EventTarget | null): void {
    const cell = (target as Element).closest<HTMLElement>('.cell')
    const text = cell && this.getText(cell)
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
