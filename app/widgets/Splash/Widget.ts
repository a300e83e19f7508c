import BaseWidget from 'kesto/BaseWidget'
import CheckBox from 'kesto/controls/CheckBox'
import tokenUtils from 'kesto/tokenUtils'
import fitImages from 'kesto/utils/fitImages'
import replaceMapPlaceholders from 'kesto/utils/replaceMapPlaceholders'
import textColorOn from 'kesto/utils/textColorOn'
import { fadeOut } from 'toolkit/fade'
import type Handle from 'toolkit/Handle'
import { sanitizePage, stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import openModal from 'toolkit/openModal'
import showMarkup from 'toolkit/showMarkup'
import confirmation, { type Config } from './confirmation'
import texts from './nls/strings.json'

const fadeTime = 200
/** Above the application, but below dialogs with questions. */
const zIndex = 150

/** A page that covers the whole application at the start, to welcome users or to ask for their agreement. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-splash'

  declare config: Config
  /** The widget is always above all others, so it doesn't have to move to the top. */
  override moveTopOnActive = false
  _hasContent = ''
  _requireConfirm = false
  _showOption = false
  _confirmEverytime = false
  confirmCheck: CheckBox | null = null
  private okNode = this.attached<HTMLButtonElement>('okNode')
  private page = this.attached('splashContainerNode')
  private customContentNode = this.attached('customContentNode')
  private envelopeNode = this.attached<HTMLDialogElement>('envelopeNode')
  #modalHandle?: Handle

  override postCreate(): void {
    super.postCreate()
    const { splash = {} } = this.config
    // Show the default welcome message in the user's language.
    this._hasContent = (splash.splashContent ?? '').replace(
      texts.welcomeMessage,
      () => this.nls.welcomeMessage,
    )
    this._requireConfirm = !!splash.requireConfirm
    this._showOption = !!splash.showOption
    this._confirmEverytime = !!splash.confirmEverytime

    showMarkup(this.customContentNode, this._hasContent, sanitizePage)
    replaceMapPlaceholders(this.customContentNode, this.map?.itemInfo?.item)
    this.addCheckBox(splash.confirmText)
    this.allowOk(!this._requireConfirm)
    const { page } = this
    page.ariaLabel = stripHTML(this.appConfig?.title) || this.label
    if (CSS.supports('color', splash.backgroundColor ?? '')) {
      page.style.setProperty('--splash-background', splash.backgroundColor!)
      page.style.setProperty('--splash-text', textColorOn(splash.backgroundColor!))
    }
    this.listen(this.okNode, 'click', () => this.onOkClick())
  }

  private addCheckBox(confirmText: string | undefined): void {
    const container = this.attached('confirmCheck')
    container.hidden = !this._requireConfirm && !this._showOption
    if (container.hidden) return
    const text = make('div', '', {
      textContent: stripHTML(this._requireConfirm ? confirmText : this.nls.notShowAgain),
    })
    replaceMapPlaceholders(text, this.map?.itemInfo?.item)
    const label = text.textContent
    const check = this.own(new CheckBox({ text: label }, container))
    check.domNode.title = label
    this.listen(check.domNode, 'click', () => this.onCheckBoxClick())
    check.startup()
    this.confirmCheck = check
  }

  override startup(): void {
    super.startup()
    this.listen(window, 'resize', () => this.resize())
  }

  override onOpen(): void {
    const isConfirmed = !(this._requireConfirm && this._confirmEverytime) && confirmation.isRemembered
    if (isConfirmed && !this.isInBuilder) {
      this.close()
      return
    }
    this.domNode.inert = false
    this.envelopeNode.style.opacity = ''
    this.resize()
    // In the builder, the page isn't modal, because the author may be working next to it.
    if (this.isInBuilder) return
    const requestClose = () => !this._requireConfirm && this.onOkClick()
    this.#modalHandle = this.own(openModal(this.envelopeNode, requestClose, 'greeting'))
    this.page.focus({ preventScroll: true })
  }

  override onClose(): void {
    this.#modalHandle?.remove()
  }

  /** Covers the whole layout, no matter which position is configured. */
  override setPosition(position: BaseWidget['position']): void {
    super.setPosition({ left: 0, top: 0, right: 0, bottom: 0, zIndex })
    this.position = { ...position, zIndex }
  }

  override resize(): void {
    const { isRunInMobile } = appInfo
    this.domNode.classList.toggle('kesto-widget-splash-mobile', isRunInMobile)
    this.domNode.classList.toggle('kesto-widget-splash-desktop', !isRunInMobile)
    this._resizeContentImg()
  }

  _resizeContentImg(): void {
    const text = this.customContentNode
    fitImages(text)
    // If the text scrolls, keyboard users have to be able to focus it.
    text.tabIndex = text.scrollHeight > text.clientHeight ? 0 : -1
  }

  onCheckBoxClick(): void {
    if (this._requireConfirm) this.allowOk(this.confirmCheck!.checked)
  }

  private allowOk(isAllowed: boolean): void {
    this.okNode.classList.toggle('enable-btn', isAllowed)
    this.okNode.classList.toggle('disable-btn', !isAllowed)
    this.okNode.ariaDisabled = String(!isAllowed)
  }

  onOkClick(): void {
    const isChecked = !!this.confirmCheck?.checked
    if (this._requireConfirm && !isChecked) return
    const mayRemember = !this.isInBuilder
    if (this._requireConfirm) {
      if (mayRemember && !this._confirmEverytime) confirmation.remember()
      else confirmation.forget()
    } else if (!this._showOption) confirmation.forget()
    else if (isChecked && mayRemember) confirmation.remember()
    void this.fadeAndClose()
  }

  private async fadeAndClose(): Promise<void> {
    this.domNode.inert = true
    await fadeOut(this.envelopeNode, fadeTime).finished
    if (!this.destroyed) this.close()
  }

  close(): void {
    this.widgetManager.closeWidget(this)
  }

  private get isInBuilder(): boolean {
    return tokenUtils.isInConfigOrPreviewWindow()
  }
}
