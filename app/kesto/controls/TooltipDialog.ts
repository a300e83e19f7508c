import Control from 'toolkit/Control'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import keepNextTo, { placeNextTo } from 'toolkit/keepNextTo'
import { getOverlayContainer } from 'toolkit/openModal'
import openPopover from 'toolkit/openPopover'
import trapFocus from 'toolkit/trapFocus'
import './css/tooltipDialog.css'

export interface TooltipDialogOptions {
  content?: HTMLElement | Control
  /** The dialog's name for screen readers. */
  label?: string
}

const template = `
<div class="kesto-tooltip-dialog" popover="manual" role="dialog" tabindex="-1">
  <div class="content" data-attach-point="containerNode"></div>
</div>`

/** A small dialog next to the element that opened it, above everything else. A press elsewhere closes it. */
export default class TooltipDialog extends Control<{ open: object; close: object }> {
  onOpen = this.hook('open')
  onClose = this.hook('close')
  anchor: HTMLElement | null = null
  #popoverHandle?: Handle

  constructor({ content, label }: TooltipDialogOptions = {}) {
    super({ template })
    if (label) this.domNode.ariaLabel = label
    if (content instanceof Control) content.placeAt(this)
    else if (content) this.containerNode.append(content)
    this.own({ remove: () => this.close() })
    this.own(trapFocus(this.domNode))
  }

  get isOpen(): boolean {
    return this.anchor !== null
  }

  /** The buttons of the dialog under this one. They must stay visible, because the user needs them next. */
  private get buttonContainer(): Element | null | undefined {
    return this.anchor?.closest('.kesto-popup')?.querySelector('.button-container')
  }

  open(anchor: HTMLElement): void {
    this.close()
    this.anchor = anchor
    const { domNode } = this
    // Add it to the popover or dialog that it was opened from. Otherwise, that popover would close when the user
    // presses something in this one.
    const host = anchor.closest('[popover]') ?? getOverlayContainer()
    host.append(domNode)
    const popover = openPopover(domNode, () => this.close(), anchor)
    this.#popoverHandle = handles(popover, keepNextTo(domNode, anchor, this.buttonContainer))
    domNode.focus({ preventScroll: true })
    this.onOpen()
  }

  close(): void {
    if (!this.isOpen) return
    this.anchor = null
    this.#popoverHandle?.remove()
    this.domNode.remove()
    this.onClose()
  }

  toggle(anchor: HTMLElement): void {
    if (this.isOpen) this.close()
    else this.open(anchor)
  }

  /** Moves the dialog next to its element again, after its own size or the page has changed. */
  updatePosition(): void {
    if (this.anchor) placeNextTo(this.domNode, this.anchor, this.buttonContainer)
  }
}
