import Control from 'toolkit/Control'
import { fadeIn, fadeOut } from 'toolkit/fade'
import Mover from 'toolkit/Mover'
import make from 'toolkit/make'
import openModal, { type Rank } from 'toolkit/openModal'
import showMarkup from 'toolkit/showMarkup'
import { escapeHTML, type Markup } from 'toolkit/template'
import trapFocus from 'toolkit/trapFocus'
import './css/popup.css'

export interface PopupButton {
  label: string
  /** Without it, a click closes the dialog. */
  onClick?: (event: MouseEvent) => void
  classNames?: string[]
  disable?: boolean
  key?: number
}

/** OK and Cancel buttons for a dialog. OK calls `onOk`, which has to close the dialog. Cancel only closes it. */
export function okAndCancel({ ok, cancel }: { ok: string; cancel: string }, onOk: () => void): PopupButton[] {
  return [
    { label: ok, onClick: onOk },
    { label: cancel, classNames: ['kesto-btn-vacation'] },
  ]
}

/** A control, or any other object with its own element. */
export interface PopupContent {
  domNode: HTMLElement
  /** The dialog that contains the content. Set by that dialog. */
  popup?: Popup
}

export interface PopupOptions {
  /** Plain text. */
  title?: string
  /** The title as HTML, which is sanitized, like the labels of buttons and a string as `content`. */
  titleLabel?: Markup
  content?: Markup | PopupContent | HTMLElement | null
  container?: HTMLElement | string
  buttons?: PopupButton[]
  /** Return `false` to keep the dialog open. */
  onClose?: (() => unknown) | null
  width?: number
  /** A fixed height. Without it, the dialog is as tall as the page allows or, with `autoHeight`, as its content. */
  height?: number
  /** Calculates the size from that of the page, again whenever the page is resized. */
  getSize?: (page: HTMLElement) => { width: number; maxHeight: number }
  autoHeight?: boolean
  maxHeight?: number
  maxWidth?: number
}

let titleCount = 0

const fadeTime = 200

/** The framework's modal dialog. It opens when it is created, and is destroyed when it closes. */
export default class Popup extends Control {
  declaredClass = 'kesto.controls.Popup'
  titleLabel: Markup
  content: PopupOptions['content']
  container: HTMLElement
  buttons: PopupButton[]
  onClose: (() => unknown) | null
  width: number
  height?: number
  autoHeight: boolean
  maxHeight: number
  maxWidth: number

  /** Each button exists twice, enabled and disabled, at its index in `buttons`. */
  enabledButtons: HTMLButtonElement[] = []
  disabledButtons: HTMLButtonElement[] = []
  titleNode?: HTMLElement
  contentContainerNode = make('div', 'content')
  buttonContainer = make('div', 'button-container')
  /** Covers the page, which is inactive while the dialog is open. The visible dialog is `domNode`, inside it. */
  overlayNode = make('dialog', 'kesto-overlay', { role: 'none' })
  #usesPageHeight: boolean
  #getSize: PopupOptions['getSize']

  constructor(options: PopupOptions = {}) {
    super({ template: '<div class="kesto-popup" role="dialog" aria-modal="true" tabindex="-1"></div>' })
    this.titleLabel = options.titleLabel ?? escapeHTML(options.title)
    this.content = options.content ?? null
    this.container = toElement(options.container ?? kestoConfig.layoutId)
    this.buttons = options.buttons ?? []
    this.onClose = options.onClose ?? null
    this.height = options.height
    this.autoHeight = options.autoHeight ?? false
    this.maxHeight = options.maxHeight ?? 800
    this.maxWidth = options.maxWidth ?? 1024
    this.width = options.width ?? this.maxWidth
    this.#getSize = options.getSize
    this._preProcessing()
    this.#usesPageHeight = !this.autoHeight && typeof this.height !== 'number'

    this.titleNode = this._createTitleNode()
    this.domNode.append(this.contentContainerNode, this.buttonContainer)
    this.fillContent()
    for (const button of [...this.buttons].reverse()) this.addButton(button)
    this.buttonContainer.hidden = !this.buttons.length

    this.overlayNode.append(this.domNode)
    this.container.append(this.overlayNode)
    this.own({ remove: () => this.overlayNode.remove() })
    this.own(openModal(this.overlayNode, () => this.close(), this._increaseZIndex()))
    this.makeMoveable()
    this.layOut()
    // Center again, because content that has loaded may have changed the height.
    const timer = setTimeout(() => this.center(), 50)
    this.listen(window, 'resize', () => this.layOut())
    fadeIn(this.domNode, fadeTime)
    this.own(trapFocus(this.domNode, (stops) => this.sortStops(stops)))
    this.own({ remove: () => clearTimeout(timer) })
    this.domNode.focus({ preventScroll: true })
  }

  _preProcessing(): void {
    if (typeof this.height === 'number') this.autoHeight = false
    if (this.autoHeight) this.maxHeight = 598
  }

  _createTitleNode(): HTMLElement | undefined {
    return this.createTitle('close-btn kesto-icon kesto-icon-close kesto-float-trailing')
  }

  /** The dialog opens above others of a lower rank, and above earlier ones of the same rank. */
  _increaseZIndex(): Rank {
    return 'dialog'
  }

  protected createTitle(closeClasses: string): HTMLElement {
    const title = make('div', 'title')
    const label = make('span', 'title-label kesto-float-leading')
    showMarkup(label, this.titleLabel || '&nbsp;')
    label.id = `kesto-popup-title-${++titleCount}`
    this.domNode.setAttribute('aria-labelledby', label.id)
    const closeButton = make('button', closeClasses, {
      type: 'button',
      ariaLabel: kestoNls.panel.close,
    })
    // Close on click. After a tap, closing on "pointerdown" would let the click hit what is below.
    this.listen(closeButton, 'click', () => this.close())
    this.listen(closeButton, 'pointerdown', (event) => event.stopPropagation())
    title.append(label, closeButton)
    this.domNode.append(title)
    return title
  }

  private fillContent(): void {
    const { content, contentContainerNode: node } = this
    if (typeof content === 'string') showMarkup(node, content)
    else if (content instanceof HTMLElement) node.append(content)
    else if (content?.domNode) {
      node.append(content.domNode)
      content.popup = this
    }
  }

  /** Adds a button before the others. The bar is laid out from its end, so in the DOM the button comes last. */
  addButton(button: PopupButton): void {
    const classes = (button.classNames ?? []).join(' ')
    const makeButton = (stateClass: string) => {
      const node = make(
        'button',
        `kesto-btn ${stateClass} kesto-float-trailing kesto-trailing-margin1 ${classes}`,
      )
      node.type = 'button'
      showMarkup(node, button.label)
      return node
    }
    const enabledButton = makeButton('')
    const disabledButton = makeButton('kesto-state-disabled')
    disabledButton.disabled = true
    this.listen(enabledButton, 'click', (event) => {
      if (button.onClick) button.onClick(event)
      else this.close()
    })
    this.enabledButtons.unshift(enabledButton)
    this.disabledButtons.unshift(disabledButton)
    this.buttonContainer.append(enabledButton, disabledButton)
    this.buttonContainer.hidden = false
    if (button.disable) this.disableButton(0)
    else this.enableButton(0)
  }

  /** Tab moves through the buttons in reading order, which is the reverse of their DOM order. */
  private sortStops(stops: HTMLElement[]): HTMLElement[] {
    const isButton = (stop: HTMLElement) => stop.parentElement === this.buttonContainer
    return [...stops.filter((stop) => !isButton(stop)), ...stops.filter(isButton).reverse()]
  }

  enableButton(index?: number): void {
    this.updateButtons(true, index)
  }

  disableButton(index?: number): void {
    this.updateButtons(false, index)
  }

  private updateButtons(isEnabled: boolean, index?: number): void {
    for (const [i, enabledButton] of this.enabledButtons.entries()) {
      if (typeof index === 'number' && index !== i) continue
      enabledButton.style.display = isEnabled ? 'inline-block' : 'none'
      this.disabledButtons[i]!.style.display = isEnabled ? 'none' : 'inline-block'
    }
  }

  private layOut(): void {
    const available = this.getAvailableSpace()
    Object.assign(this, this.#getSize?.(this.container))
    if (this.#usesPageHeight) this.height = Math.min(available.height, this.maxHeight)
    this.domNode.style.width = `${this.getVisibleWidth()}px`
    this.domNode.style.height = this.autoHeight ? 'auto' : `${this.getVisibleHeight()}px`
    this.domNode.style.maxHeight = `${this.container.clientHeight - available.top}px`
    const kind = this.autoHeight ? 'static' : 'absolute'
    this.contentContainerNode.classList.add(`content-${kind}`)
    this.buttonContainer.classList.toggle('button-container-absolute', !this.autoHeight)
    this.center()
  }

  /** The part of the container that the header and footer leave free. */
  private getAvailableSpace(): { top: number; height: number; width: number } {
    const header = document.getElementById('header')?.offsetHeight ?? 0
    const footer = this.container.querySelector<HTMLElement>('.footer')?.offsetHeight ?? 0
    const { clientHeight, clientWidth } = this.container
    return { top: header, height: clientHeight - header - footer - 40, width: clientWidth }
  }

  private center(): void {
    const { top, height: available, width } = this.getAvailableSpace()
    const height = this.autoHeight ? this.domNode.offsetHeight || available - 200 : this.getVisibleHeight()
    const containerBox = this.container.getBoundingClientRect()
    this.domNode.style.top = `${containerBox.top + Math.max(top, (available - height) / 2 + top + 20)}px`
    this.domNode.style.left = `${containerBox.left + (width - this.getVisibleWidth()) / 2}px`
  }

  /** No wider than the page, so that the close button stays visible. */
  private getVisibleWidth(): number {
    return Math.min(this.width, this.container.clientWidth || this.width)
  }

  /** A dialog that loses width on a phone gets the full height instead. */
  private getVisibleHeight(): number {
    return this.getVisibleWidth() < this.width
      ? Math.max(this.height!, this.getAvailableSpace().height)
      : this.height!
  }

  private makeMoveable(): void {
    const mover = new Mover(this.domNode, {
      handle: this.titleNode ?? this.contentContainerNode,
      // Keep at least 100 pixels of the dialog on the page.
      within: () => {
        const box = this.container.getBoundingClientRect()
        const overhang = this.getVisibleWidth() - 100
        return { l: box.left - overhang, t: box.top, w: box.width + 2 * overhang, h: box.height }
      },
    })
    mover.on('move', (_position, event) => this.onMoving(event))
    mover.on('move-stop', (_position, event) => this.onMoveStop(event))
    this.own(mover)
  }

  onMoving(_event: PointerEvent): void {
    this.domNode.style.opacity = '0.9'
  }

  onMoveStop(_event: PointerEvent): void {
    this.domNode.style.opacity = '1'
  }

  /** Removes the dialog at once, and fades out a copy of it. */
  close(): void {
    if (this.destroyed || !this.confirmClose()) return
    const copy = this.domNode.cloneNode(true) as HTMLElement
    // IDs and names of radio button groups must not exist twice.
    for (const element of [copy, ...copy.querySelectorAll('[id], [name]')]) {
      element.removeAttribute('id')
      element.removeAttribute('name')
    }
    copy.inert = true
    // Some screen readers still read inert elements.
    copy.setAttribute('aria-hidden', 'true')
    this.destroy()
    this.container.append(copy)
    void fadeOut(copy, fadeTime).finished.then(() => copy.remove())
  }

  private confirmClose(): boolean {
    try {
      return this.onClose?.() !== false
    } catch (error) {
      // Close anyway. The dialog blocks the page, and nothing else could close it.
      console.error(error)
      return true
    }
  }

  /** Gives all buttons the same width, so that they fit in one line. */
  _limitButtonsMaxWidth(): void {
    const [first] = this.enabledButtons
    if (!first) return
    const { marginLeft, marginRight } = getComputedStyle(first)
    const { paddingLeft, paddingRight } = getComputedStyle(this.buttonContainer)
    const sum = (...lengths: string[]) =>
      lengths.reduce((total, length) => total + Number.parseFloat(length), 0)
    const { length } = this.enabledButtons
    const available = this.buttonContainer.clientWidth - sum(paddingLeft, paddingRight)
    const width = available / length - sum(marginLeft, marginRight)
    if (width <= 0) return
    for (const button of [...this.enabledButtons, ...this.disabledButtons])
      Object.assign(button.style, { minWidth: '0', maxWidth: `${width}px` })
  }
}

function toElement(container: HTMLElement | string): HTMLElement {
  const element = typeof container === 'string' ? document.getElementById(container) : container
  return element ?? document.body
}
