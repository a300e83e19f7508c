import type { Rank } from 'toolkit/openModal'
import { escapeHTML, type Markup } from 'toolkit/template'
import { getRandomString } from '../utils/texts'
import Popup, { type PopupOptions } from './Popup'

export interface MessageOptions extends PopupOptions {
  /** Shown as plain text, so it can come from anywhere. */
  text?: string
  /** HTML to show instead of `text`. */
  message?: Markup
}

/** A message to the user, with an OK button unless other buttons are given. */
export default class Message extends Popup {
  override declaredClass = 'kesto.controls.Message'

  constructor({ text, message = escapeHTML(text), ...options }: MessageOptions = {}) {
    super({ content: message, autoHeight: true, maxWidth: 350, maxHeight: 180, ...options })
    this.domNode.classList.add('kesto-message')
    this.domNode.setAttribute('role', 'alertdialog')
    this.contentContainerNode.id = `message_${getRandomString()}`
    this.domNode.setAttribute(
      this.titleNode ? 'aria-describedby' : 'aria-labelledby',
      this.contentContainerNode.id,
    )
    this.enabledButtons[0]?.focus({ preventScroll: true })
  }

  override _preProcessing(): void {
    if (!this.buttons.length) this.buttons = [{ label: kestoNls.common.ok, key: 13 }]
  }

  override _createTitleNode(): HTMLElement | undefined {
    return this.titleLabel ? this.createTitle('close-btn kesto-float-trailing') : undefined
  }

  /** Puts the message above all dialogs, even those that open later. */
  override _increaseZIndex(): Rank {
    return 'urgent'
  }
}
