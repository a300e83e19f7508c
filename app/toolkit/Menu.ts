import Control, { type ControlParts } from './Control'
import type Handle from './Handle'
import { handles } from './Handle'
import keepNextTo from './keepNextTo'
import navigateWithArrows, { verticalArrows } from './navigateWithArrows'
import openPopover from './openPopover'
import './css/menu.css'

const itemSelector = '[role^="menuitem"]:not(:disabled)'

/**
 * A list of commands above everything else on the page. It closes on Escape, Tab, a click elsewhere, and right before a
 * selected command runs.
 */
export default class Menu extends Control {
  #popoverHandle?: Handle

  constructor(label: string, parts?: ControlParts, node?: HTMLElement | string | null) {
    super({ template: '<div role="menu"></div>', ...parts }, node)
    const { domNode } = this
    domNode.classList.add('toolkit-menu')
    Object.assign(domNode, { popover: 'manual', tabIndex: -1, ariaLabel: label })
    this.own(navigateWithArrows(domNode, itemSelector, verticalArrows))
    this.own({ remove: () => this.close() })
    this.listen(domNode, 'click', ({ target }) => (target as Element).closest(itemSelector) && this.close(), {
      capture: true,
    })
    this.listen(domNode, 'keydown', (event) => {
      // Closing returns the focus to the opener, and Tab moves on from there.
      if (event.key === 'Tab') this.close()
      else event.stopPropagation()
    })
  }

  get isOpen(): boolean {
    return !!this.#popoverHandle
  }

  /** Opens next to `opener`. A menu that isn't in the page is inserted right after it until it closes. */
  open(opener?: HTMLElement): void {
    this.close()
    const { domNode } = this
    const isDetached = !domNode.isConnected
    if (isDetached) opener?.after(domNode)
    if (opener) opener.ariaExpanded = 'true'
    const popover = openPopover(domNode, () => this.close(), opener)
    this.#popoverHandle = handles(popover, ...(opener ? [keepNextTo(domNode, opener)] : []), {
      remove() {
        if (isDetached) domNode.remove()
        if (opener) opener.ariaExpanded = 'false'
      },
    })
    const checkedItem = domNode.querySelector<HTMLElement>('[aria-checked="true"]')
    const focusTarget = checkedItem ?? domNode.querySelector<HTMLElement>(itemSelector) ?? domNode
    focusTarget.focus()
  }

  close(): void {
    this.#popoverHandle?.remove()
    this.#popoverHandle = undefined
  }

  toggle(opener: HTMLElement): void {
    if (this.isOpen) this.close()
    else this.open(opener)
  }
}
