import Control from 'toolkit/Control'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import { keepFocusInside } from '../utils/focus'
import stayBeside, { placeBeside } from '../utils/stayBeside'
import './css/tooltipDialog.css'

export interface TooltipDialogOptions {
  content?: HTMLElement | Control
  /** Its name for screen readers. */
  label?: string
  /** Whether a click outside leaves it open, such as one in a dialog that was opened from this one. */
  isPart?: (target: Element) => boolean
}

const template = `
<div class="kesto-tooltip-dialog" popover="manual" role="dialog" tabindex="-1">
  <div class="content" data-attach-point="containerNode"></div>
</div>`

/** A small dialog beside the element that it belongs to, above all else; a click elsewhere closes it. */
export default class TooltipDialog extends Control<{ open: object; close: object }> {
  onOpen = this.hook('open')
  onClose = this.hook('close')
  around: HTMLElement | null = null
  #isPart: (target: Element) => boolean
  #watch?: Handle

  constructor({ content, label, isPart = () => false }: TooltipDialogOptions = {}) {
    super({ template })
    this.#isPart = isPart
    if (label) this.domNode.ariaLabel = label
    if (content instanceof Control) content.placeAt(this)
    else if (content) this.containerNode.append(content)
    this.own({ remove: () => this.close() })
    this.own(keepFocusInside(this.domNode))
    this.listen(this.domNode, 'keydown', (event) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return
      // The dialog below has an answer to this key, too.
      event.preventDefault()
      event.stopPropagation()
      this.close()
    })
  }

  get isOpen(): boolean {
    return this.around !== null
  }

  open(around: HTMLElement): void {
    if (this.isOpen) this.close()
    this.around = around
    const { domNode } = this
    // Within a modal dialog it belongs to that one, for screen readers and for the tab key.
    const host = around.closest('.kesto-popup') ?? document.body
    host.append(domNode)
    domNode.showPopover()
    const staying = stayBeside(domNode, around)
    const opener = document.activeElement
    domNode.focus({ preventScroll: true })
    this.#watch = handles(this.watchClicks(), staying, {
      remove: () => {
        const { activeElement } = document
        const isInside = domNode.contains(activeElement)
        if (isInside && opener instanceof HTMLElement) opener.focus({ preventScroll: true })
      },
    })
    this.onOpen()
  }

  close(): void {
    if (!this.isOpen) return
    this.#watch?.remove()
    this.around = null
    if (this.domNode.matches(':popover-open')) this.domNode.hidePopover()
    this.domNode.remove()
    this.onClose()
  }

  toggle(around: HTMLElement): void {
    if (this.isOpen) this.close()
    else this.open(around)
  }

  /** Beside its element again, when its own size or the page has changed. */
  place(): void {
    if (this.around) placeBeside(this.domNode, this.around)
  }

  private watchClicks(): Handle {
    const isOwn = ({ target }: Event) =>
      target instanceof Element &&
      (this.domNode.contains(target) || !!this.around?.contains(target) || this.#isPart(target))
    // A drag that starts inside and ends outside ends in a click outside, too.
    let isPressedInside = false
    return handles(
      listen(window, 'pointerdown', (event) => (isPressedInside = isOwn(event)), { capture: true }),
      listen(
        window,
        'click',
        (event) => {
          if (!isOwn(event) && !isPressedInside) this.close()
          isPressedInside = false
        },
        { capture: true },
      ),
    )
  }
}
