import Control, { type ControlParts } from './Control'
import type Handle from './Handle'
import { handles } from './Handle'
import navigateWithArrows, { alongColumn } from './navigateWithArrows'
import openPopover from './openPopover'
import stayBeside from './stayBeside'
import './css/menu.css'

const items = '[role^="menuitem"]:not(:disabled)'

/**
 * A list of commands above everything else on the page. It closes on Escape, Tab, a click elsewhere, and right before a
 * selected command runs.
 */
export default class Menu extends Control {
  #opened?: Handle

  constructor(label: string, parts?: ControlParts, node?: HTMLElement | string | null) {
    super({ template: '<div role="menu"></div>', ...parts }, node)
    const { domNode } = this
    domNode.classList.add('toolkit-menu')
    Object.assign(domNode, { popover: 'manual', tabIndex: -1, ariaLabel: label })
    this.own(navigateWithArrows(domNode, items, alongColumn))
    this.own({ remove: () => this.close() })
    this.listen(domNode, 'click', ({ target }) => (target as Element).closest(items) && this.close(), {
      capture: true,
    })
    this.listen(domNode, 'keydown', (event) => {
      // Closing returns the focus to the opener, and Tab moves on from there.
      if (event.key === 'Tab') this.close()
      else event.stopPropagation()
    })
  }

  get isOpen(): boolean {
    return !!this.#opened
  }

  /** Opens next to `opener`. A menu that isn't in the page is inserted right after it until it closes. */
  open(opener?: HTMLElement): void {
    this.close()
    const { domNode } = this
    const isGuest = !domNode.isConnected
    if (isGuest) opener?.after(domNode)
    if (opener) opener.ariaExpanded = 'true'
    const popover = openPopover(domNode, () => this.close(), opener)
    this.#opened = handles(popover, ...(opener ? [stayBeside(domNode, opener)] : []), {
      remove() {
        if (isGuest) domNode.remove()
        if (opener) opener.ariaExpanded = 'false'
      },
    })
    const chosen = domNode.querySelector<HTMLElement>('[aria-checked="true"]')
    const first = chosen ?? domNode.querySelector<HTMLElement>(items) ?? domNode
    first.focus()
  }

  close(): void {
    this.#opened?.remove()
    this.#opened = undefined
  }

  toggle(opener: HTMLElement): void {
    if (this.isOpen) this.close()
    else this.open(opener)
  }
}
