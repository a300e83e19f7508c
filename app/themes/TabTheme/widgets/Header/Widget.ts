import type { Position } from 'kesto/AppConfig'
import HeaderAccount from 'themes/shared/header/HeaderAccount'
import showAbout from 'themes/shared/header/showAbout'
import make from 'toolkit/make'
import topic from 'toolkit/topic'
import type SidebarController from '../SidebarController/Widget'
import 'themes/shared/header/css/style.css'
import './css/style.css'

/** The bar above the sidebar and the map; on a phone it is as wide as the sidebar. */
export default class Widget extends HeaderAccount {
  static override baseClass = `${HeaderAccount.baseClass} tab-header kesto-main-background`

  override moveTopOnActive = false
  override height = this.getHeaderHeight()
  private aboutNode = make('button', 'kesto-link about', { type: 'button' })

  getHeaderHeight(): number {
    return 44
  }

  override postCreate(): void {
    super.postCreate()
    this.containerNode.remove()
    this.aboutNode.textContent = this.nls.about
    this.aboutNode.hidden = !this.appConfig.about
    this.dynamicLinksNode.after(this.aboutNode)
    this.listen(this.aboutNode, 'click', () => this._onAboutClick())
    this.own(topic.subscribe('changeMapPosition', () => this._onMapResize()))
  }

  override startup(): void {
    super.startup()
    this.resize()
    // The texts also change their width when images and fonts finish loading.
    this.watchSize(() => this.resize(), this.domNode, this.logoNode)
  }

  /** If the texts don't fit, hides the subtitle first, then the links, then the title. */
  override resize(): void {
    if (!this.started) return
    this._showSwitchableElements()
    this._calcContainerAndEmptyWidth(this.getBox(), 0)
  }

  /** Applies the sidebar's width, which may have been set before. */
  override setPosition(position: Position, container?: HTMLElement | string): void {
    super.setPosition(position, container)
    this._onMapResize()
  }

  private get sidebar(): SidebarController | undefined {
    return this.widgetManager.getWidgetsByName('SidebarController')[0] as SidebarController | undefined
  }

  _onMapResize(): void {
    const { sidebar } = this
    if (!appInfo.isRunInMobile || !sidebar) return
    const width = sidebar.windowState === 'minimized' ? sidebar.minWidth : sidebar.getWidth()
    this.domNode.style.width = `${width}px`
    this.resize()
  }

  _onAboutClick(): void {
    void showAbout(this.appConfig, this.nls.about)
  }

  override _createPopupLinkNode(): HTMLDialogElement {
    const panel = super._createPopupLinkNode()
    if (this.appConfig.about) this.createAction(panel, 'about', () => this._onAboutClick())
    return panel
  }
}
