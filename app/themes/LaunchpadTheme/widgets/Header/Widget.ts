import type { LiveAppConfig } from 'kesto/AppConfig'
import type BaseWidget from 'kesto/BaseWidget'
import { keepInOrder } from 'kesto/positioning'
import { getPositionStyle } from 'kesto/utils/position'
import HeaderTexts from 'themes/shared/header/HeaderTexts'
import showAbout from 'themes/shared/header/showAbout'
import { after } from 'toolkit/aspect'
import fitHeader from './fitHeader'
import './css/style.css'

const template = `
<header>
  <img class="logo hide-logo" alt="" data-attach-point="logoNode">
  <div class="titles" data-attach-point="headerNode">
    <h1 class="kesto-title" dir="auto" data-attach-point="titleNode"></h1>
    <p class="kesto-subtitle" dir="auto" data-attach-point="subtitleNode"></p>
  </div>
  <button type="button" class="links-icon" title="\${nls.menu}" aria-label="\${nls.menu}"
    data-attach-point="linksIconNode"></button>
  <nav class="kesto-launchpad-links" popover data-attach-point="linksNode">
    <div data-attach-point="dynamicLinksNode"></div>
    <button type="button" class="kesto-link" data-attach-point="aboutNode">\${nls.about}</button>
  </nav>
</header>`

/** A capsule on the map with logo, title, and links, and room for the search box. */
export default class Widget extends HeaderTexts {
  static override baseClass = 'kesto-widget-header'
  static override templateString = template

  override height = 44
  override moveTopOnActive = false
  private aboutNode = this.attached('aboutNode')
  private linksIconNode = this.attached<HTMLButtonElement>('linksIconNode')
  private search?: BaseWidget

  override postCreate(): void {
    super.postCreate()
    this.linksIconNode.popoverTargetElement = this.linksNode
    this.listen(this.linksNode, 'beforetoggle', () => this.placeLinks())
    this.listen(this.linksNode, 'click', () => this.linksNode.hidePopover())
    this.listen(this.aboutNode, 'click', () => this._onAboutClick())
    this.own(this.widgetManager.on('widget-created', (widget: BaseWidget) => this.adoptSearchBox(widget)))
    for (const widget of this.widgetManager.getWidgetsByName('Search')) this.adoptSearchBox(widget)
    this.listen(this.logoNode, 'load', () => this.resize())
    this.listen(window, 'resize', () => this.resize())
  }

  override startup(): void {
    super.startup()
    this.showLinksIcon(this.appConfig)
    this.resize()
  }

  override _onAttributeChange(appConfig: LiveAppConfig, changes: Partial<LiveAppConfig>): void {
    if (changes.links) this.showLinksIcon(appConfig)
    super._onAttributeChange(appConfig, changes)
  }

  private showLinksIcon({ links = [], about }: LiveAppConfig): void {
    this.aboutNode.hidden = !about
    this.linksIconNode.hidden = !links.length && !about
  }

  private placeLinks(): void {
    const { left, right, bottom } = this.linksIconNode.getBoundingClientRect()
    const end = isRTL ? left : document.documentElement.clientWidth - right
    Object.assign(this.linksNode.style, { insetBlockStart: `${bottom + 8}px`, insetInlineEnd: `${end}px` })
  }

  // The search box

  /** Positions the layout's first search box right after the titles, no matter which position is configured. */
  private adoptSearchBox(widget: BaseWidget): void {
    if (widget.name !== 'Search' || !widget.isOnScreen || widget.closeable) return
    if (this.search && !this.search.destroyed) return
    this.search = widget
    // The search box gets its size late, and changes it with the sources that it searches.
    this.watchSize(() => this.resize(), widget.domNode)
    this.own(after(widget, 'setPosition', () => this.resize()))
  }

  override resize(): void {
    if (!this.started) return
    const search = this.search?.domNode.isConnected ? this.search.domNode : undefined
    // The search box has to come after the header, to be on top of it and to be read after it.
    if (search && search.compareDocumentPosition(this.domNode) & Node.DOCUMENT_POSITION_FOLLOWING) {
      keepInOrder(this.domNode, this.search!, this.appConfig)
      search.before(this.domNode)
    }
    if (appInfo.isRunInMobile) {
      this.domNode.style.width = ''
      const right = this.linksIconNode.hidden ? 10 : 60
      if (search) Object.assign(search.style, getPositionStyle({ left: 10, top: 12, right }))
      return
    }
    this._showSwitchableElements()
    const widthOf = (node: HTMLElement) => (node.textContent ? node.offsetWidth : 0)
    const fit = fitHeader(
      {
        logo: this.logoNode.offsetWidth,
        title: widthOf(this.titleNode),
        subtitle: widthOf(this.subtitleNode),
        search: search?.offsetWidth ?? 0,
        links: this.linksIconNode.offsetWidth || 10,
      },
      document.documentElement.clientWidth,
    )
    this._showSwitchableElements(['links', ...fit.visibleTexts])
    this.domNode.style.width = `${fit.width}px`
    if (!search) return
    const { left, right, top } = this.domNode.getBoundingClientRect()
    const containerBox = search.offsetParent!.getBoundingClientRect()
    const start = isRTL ? containerBox.right - right : left - containerBox.left
    const position = {
      left: start + fit.searchOffset,
      top: top - containerBox.top + (this.height - search.offsetHeight) / 2,
      width: this.search!.position.width,
    }
    Object.assign(search.style, getPositionStyle(position))
  }

  _onAboutClick(): void {
    void showAbout(this.appConfig, this.nls.about, this.appConfig.widgetPool.panel)
  }
}
