import Control from 'toolkit/Control'
import make from 'toolkit/make'

const margin = 8

/** The tooltip for a value, next to the pointer and above everything else. */
export default class ChartTip extends Control {
  constructor() {
    super({ template: '<div class="kesto-chart-tip" popover="manual" aria-hidden="true"></div>' })
  }

  show(
    lines: string[],
    { clientX: x, clientY: y }: { clientX: number; clientY: number },
    host: HTMLElement,
  ): void {
    const { domNode } = this
    domNode.replaceChildren(...lines.map((textContent) => make('p', '', { textContent, dir: 'auto' })))
    if (!domNode.isConnected) host.append(domNode)
    if (!domNode.matches(':popover-open')) domNode.showPopover()
    const { offsetWidth: width, offsetHeight: height, style } = domNode
    const maxLeft = document.documentElement.clientWidth - width - margin
    // Above the pointer, so that a finger doesn't hide it.
    const above = y - height - 16
    style.left = `${Math.max(margin, Math.min(x - width / 2, maxLeft))}px`
    style.top = `${above >= margin ? above : y + 20}px`
  }

  hide(): void {
    if (this.domNode.matches(':popover-open')) this.domNode.hidePopover()
    this.domNode.remove()
  }
}
