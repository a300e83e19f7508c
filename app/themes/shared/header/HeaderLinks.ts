import type Handle from 'toolkit/Handle'
import { stripHTML } from 'toolkit/html'
import { typedUrl } from 'toolkit/links'
import make from 'toolkit/make'
import openModal from 'toolkit/openModal'
import showMarkup from 'toolkit/showMarkup'
import HeaderTexts, { type Link, makeLink, type SwitchableName } from './HeaderTexts'
import './css/popupLinks.css'

/** If the links don't fit in the bar, the logo opens them in a panel over the leading side of the page. */
export default abstract class HeaderLinks extends HeaderTexts {
  popupLinkNode?: HTMLDialogElement
  private linksHandle?: Handle
  protected logoButtonNode = this.attached<HTMLButtonElement>('logoButtonNode')

  get popupLinksVisible(): boolean {
    return !!this.popupLinkNode?.open
  }

  override postCreate(): void {
    super.postCreate()
    this.logoButtonNode.title = this.nls.menu
    this.listen(this.logoButtonNode, 'click', () => this._onLogoClick())
  }

  override _showSwitchableElements(names?: SwitchableName[]): void {
    super._showSwitchableElements(names)
    const hasLinks = !!this.switchableElements.links.visible
    this.logoButtonNode.disabled = hasLinks
    // Each layout begins with all links visible. Close the panel only if they stay visible.
    if (hasLinks) queueMicrotask(() => this.switchableElements.links.visible && this._hidePopupLink())
  }

  _onLogoClick(): void {
    if (this.popupLinksVisible) {
      this._hidePopupLink()
      return
    }
    this.popupLinkNode?.remove()
    this.popupLinkNode = this._createPopupLinkNode()
    this.linksHandle = openModal(this.popupLinkNode, () => this._hidePopupLink())
  }

  _hidePopupLink(): void {
    this.linksHandle?.remove()
  }

  _createPopupLinkNode(): HTMLDialogElement {
    const { logo = '', title = '', links = [] } = this.appConfig
    const panel = make('dialog', 'popup-links kesto-main-background', { ariaLabel: stripHTML(title) })
    panel.style.setProperty('--header-height', `${this.height}px`)
    const bar = make('div', 'popup-title')
    const image = make('img', 'logo kesto-float-leading kesto-leading-margin1', {
      src: typedUrl(logo) ?? `${this.folderUrl}images/app-logo.png`,
      alt: '',
    })
    const titleNode = make('div', 'title kesto-float-leading kesto-leading-margin1 kesto-ellipsis')
    showMarkup(titleNode, title)
    bar.append(image, titleNode)
    panel.append(bar)
    for (const link of links) this._createLinkNode(panel, link)
    panel.addEventListener('click', ({ target, clientX }) => {
      const { left, right } = panel.getBoundingClientRect()
      const isOutside = clientX < left || clientX > right
      if (isOutside || (target as Element).closest('.kesto-link')) this._hidePopupLink()
    })
    document.getElementById(kestoConfig.mainPageId)!.append(panel)
    return panel
  }

  _createLinkNode(container: HTMLElement, link: Link, isSignIn = false): HTMLElement {
    const entry = make('div', 'kesto-link')
    const section = make('div', `link-section${isSignIn ? ' signin' : ''}`)
    const anchor = makeLink(link, 'kesto-ellipsis')
    anchor.title = stripHTML(link.label)
    section.append(anchor)
    entry.append(make('div', 'line'), section)
    container.append(entry)
    return entry
  }

  override destroy(): void {
    this._hidePopupLink()
    this.popupLinkNode?.remove()
    super.destroy()
  }
}
