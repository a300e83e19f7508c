import { fillTemplate, toElement } from 'toolkit/template'
import jsapi from '../../nls/jsapi'

const template = `
<div class="corvaneBrowsePopupCtr" popover="manual" role="tooltip">
  <button type="button" tabindex="-1" aria-label="\${close}">×</button>
  <p dir="auto">\${summary}</p>
</div>`

const gap = 8

/** Shows an item's summary beside the image on its card. */
export default class SummaryPopup {
  #node: HTMLElement | null = null

  open(card: HTMLElement, summary?: string | null): void {
    // While the pointer leaves the pop-up, it may cross other cards.
    if (this.#node?.matches(':hover')) return
    this.close()
    if (!summary) return
    const node = toElement(fillTemplate(template, { summary, close: jsapi.common.close }))
    node.addEventListener('pointerleave', () => this.close())
    node.querySelector('button')!.addEventListener('click', (event) => {
      event.preventDefault()
      this.close()
    })
    // Add the pop-up next to the card: outside the modal dialog, users couldn't click it.
    card.parentElement!.append(node)
    node.showPopover()
    this.#node = node
    const { left, right, top, height } = (card.querySelector('img') ?? card).getBoundingClientRect()
    const { offsetWidth: width, offsetHeight: popupHeight } = node
    const isRightToLeft = getComputedStyle(card).direction === 'rtl'
    const positions = [right + gap, left - gap - width]
    const fits = (x: number) => x >= 0 && x + width <= document.documentElement.clientWidth
    const x = (isRightToLeft ? positions.reverse() : positions).find(fits)
    node.style.left = `${x ?? Math.max(0, left)}px`
    node.style.top = `${Math.max(0, top + (height - popupHeight) / 2)}px`
  }

  close(): void {
    this.#node?.remove()
    this.#node = null
  }
}
