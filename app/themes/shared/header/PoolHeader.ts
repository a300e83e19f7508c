import type { ConfigElement, LiveAppConfig, WidgetElement } from 'kesto/AppConfig'
import type BaseWidget from 'kesto/BaseWidget'
import PoolControllerMixin, { isOrHas } from 'kesto/PoolControllerMixin'
import showIcon from 'kesto/utils/showIcon'
import onPress from 'themes/shared/onPress'
import PoolOpener, { getVisibleWidgets, hasContent, isOffPanel } from 'themes/shared/PoolOpener'
import positionBesideIcon from 'themes/shared/positionBesideIcon'
import { after } from 'toolkit/aspect'
import Menu from 'toolkit/Menu'
import make from 'toolkit/make'
import navigateWithArrows, { horizontalArrows } from 'toolkit/navigateWithArrows'
import showMarkup from 'toolkit/showMarkup'
import type { GroupSetting } from './GroupSettingPage'
import HeaderAccount from './HeaderAccount'
import type { Box } from './HeaderTexts'
import PopupTileNodes from './PopupTileNodes'
import './css/style.css'

/** The icon of a pool element in the strip. */
export type IconNode = HTMLButtonElement & { config: ConfigElement }

/** The bar across the top of the page: texts and links, then an icon for each element of the pool. */
export default class PoolHeader extends PoolControllerMixin(HeaderAccount) {
  maxIconCount = 0
  headerIconCount = 0
  createMoreIcon = false
  openAtStartWidget?: string
  private dropMenu?: Menu
  morePane?: PopupTileNodes
  moreIconPaneCoverNode?: HTMLElement
  private lastSize = ''
  protected opener = new PoolOpener(this, (element) => this.staysSelected(element))

  override postCreate(): void {
    super.postCreate()
    this._processGroupSetting()
    this.own(navigateWithArrows(this.containerNode, ':scope > .icon-node', horizontalArrows))
    this.own(this.opener.on('change', () => this.showSelection()))
  }

  override startup(): void {
    super.startup()
    this.resize()
    // The texts also change their width when images and fonts finish loading.
    const fit = () => {
      if (this.measureSize() !== this.lastSize) this.resize()
    }
    this.watchSize(fit, this.domNode, this.headerNode)
  }

  override resize(): void {
    if (!this.started) return
    this._showSwitchableElements()
    this._createIconNodes(this.getBox())
  }

  private measureSize(): string {
    const { w, h } = this.getBox()
    return [w, h, this.headerNode.offsetWidth].join()
  }

  override onAppConfigChanged(appConfig: LiveAppConfig, reason: string, changed: unknown): void {
    // Phones and large screens have separate configurations.
    this.appConfig = appConfig
    this._processGroupSetting()
    super.onAppConfigChanged(appConfig, reason, changed)
  }

  /** Groups without a setting open all their widgets at once. */
  _processGroupSetting(): void {
    const settings = (this.config['groupSetting'] ?? []) as GroupSetting[]
    for (const { id, label } of this.getGroupConfigs()) {
      const type = settings.find((setting) => setting.label === label)?.type ?? 'openAll'
      this.overrideElement(id, { openType: type === 'openAll' ? 'openAll' : 'dropDown' })
    }
  }

  _createIconNodes(box: Box): void {
    const focused = this.containerNode.contains(document.activeElement)
      ? (document.activeElement as HTMLElement).getAttribute('settingId')
      : undefined
    this._closeDropMenu()
    this.containerNode.replaceChildren()
    this.iconWidth = box.h
    const elements = this.shownElements
    const { containerWidth, emptyWidth } = this._calcContainerAndEmptyWidth(box)
    this.containerNode.style.width = `${containerWidth}px`
    this.containerNode.style.marginInlineStart = `${emptyWidth - 5}px`
    this.maxIconCount = Math.floor(containerWidth / this.iconWidth)
    this.createMoreIcon = this.maxIconCount < elements.length
    this.headerIconCount = this.createMoreIcon ? this.maxIconCount - 1 : elements.length

    const requested = this.findElement(this.openedId)
    // If a widget is about to open beside its icon, the icon has to be in the header.
    if (requested && isOffPanel(requested) && this.opener.isLoading(requested.id)) {
      const owner = elements.find(isOrHas(requested.id))
      if (owner) this._moveConfigToHeader(owner)
    }
    const headerElements = this.shownElements.slice(0, this.headerIconCount)
    const icons = headerElements.map((element) => this._createIconNode(element))
    if (this.createMoreIcon) icons.push(this._createIconNode(this.getMoreConfig()))
    for (const icon of icons) icon.tabIndex = icon === icons[0] ? 0 : -1
    this.showSelection()
    if (focused !== undefined) icons.find((icon) => icon.getAttribute('settingId') === focused)?.focus()
    this.lastSize = this.measureSize()
    this.openAtStartOnce(headerElements)
    this.moveOffPanelWidget()
    this.updateMorePane()
  }

  /** Updates the open tiles, because rotating a phone changes which elements have an icon. */
  private updateMorePane(): void {
    const { morePane } = this
    if (!morePane?.isShown) return
    const items = this.shownElements.slice(this.headerIconCount)
    const isSame = items.map(({ id }) => id).join() === morePane.items.map(({ id }) => id).join()
    if (isSame) return
    if (items.length) this._showMorePane()
    else morePane.hide()
  }

  /** Opens the element that opens at the start, but only when the strip is built for the first time. */
  private openAtStartOnce(elements: ConfigElement[]): void {
    if (this.openAtStartWidget !== undefined) return
    const element = elements.find(({ openAtStart }) => openAtStart)
    this.openAtStartWidget = element?.id ?? ''
    // The user or a widget may have opened this or another element as soon as the map was ready.
    if (element && !this.openedId) this._onIconClick(this._getIconNodeById(element.id)!)
  }

  protected get shownElements(): ConfigElement[] {
    return this.getAllConfigs().filter(hasContent)
  }

  // The open element

  get openedId(): string {
    return this.opener.openedId
  }

  override getOpenedIds(): string[] {
    return this.openedId ? [this.openedId] : []
  }

  override setOpenedIds(ids: string[]): void {
    const element = this.findElement(ids[0])
    if (!element) return
    // A widget beside its icon may stay selected after it closed by itself.
    const isClosed = isOffPanel(element) && this.widgetManager.getWidgetById(element.id)?.state === 'closed'
    if (element.id === this.openedId && !isClosed) return
    this.opener.switchTo(element)
    if (isOffPanel(element) && !this.getIconOf(element.id)) this._createIconNodes(this.getBox())
  }

  /** Finds an element, or a widget of a group. */
  protected findElement(id?: string): ConfigElement | undefined {
    return this.getAllConfigs()
      .flatMap((element): ConfigElement[] => [element, ...(element.widgets ?? [])])
      .find((element) => element.id === id)
  }

  /** Whether an element's icon stays selected when the element closes by itself. */
  protected staysSelected(_element: ConfigElement): boolean {
    return false
  }

  positionOffPanelWidget(widget: BaseWidget): void {
    positionBesideIcon(this.getIconOf(widget.id), this.domNode, widget)
  }

  /** Moves a widget along with its icon, or closes it if the icon is gone. */
  private moveOffPanelWidget(): void {
    const element = this.findElement(this.openedId)
    if (!element || !isOffPanel(element)) return
    const icon = this.getIconOf(element.id)
    const widget = this.widgetManager.getWidgetById(element.id)
    if (icon && widget) this.positionOffPanelWidget(widget)
    else if (!icon) void this.opener.close(this.openedId)
  }

  protected getMoreConfig(): ConfigElement {
    return { label: this.nls.more, name: '__more' } as ConfigElement
  }

  _createIconNode(config: ConfigElement): IconNode {
    const { id, label = '' } = config
    const isMore = label === this.getMoreConfig().label
    const icon: IconNode = Object.assign(
      make('button', 'icon-node kesto-float-trailing', { type: 'button', title: label }),
      { config },
    )
    if (id) icon.setAttribute('settingId', id)
    if ('name' in config && config.name) icon.dataset['widgetName'] = config.name
    const src = isMore ? `${this.folderUrl}images/more_icon.png` : (config.icon ?? '')
    icon.append(showIcon(make('img', '', { alt: '' }), src))
    if (isMore) icon.ariaHasPopup = 'dialog'
    else if (isDropDown(config)) this._createDropTriangle(icon)
    onPress(icon, () => (isMore ? this._showMorePane() : this._onIconClick(icon)))
    this.containerNode.append(icon)
    return icon
  }

  _createDropTriangle(icon: IconNode): void {
    icon.ariaHasPopup = 'menu'
    icon.ariaExpanded = 'false'
    icon.append(make('span', 'drop-triangle'))
  }

  _getIconNodeById(id: string): IconNode | undefined {
    return this.icons.find((icon) => icon.getAttribute('settingId') === id)
  }

  /** The icon that opens an element: its own, or that of its group. */
  protected getIconOf(id: string): IconNode | undefined {
    return this.icons.find(({ config }) => isOrHas(id)(config))
  }

  protected get icons(): IconNode[] {
    return [...this.containerNode.querySelectorAll<IconNode>(':scope > .icon-node')]
  }

  /** Marks the icon of the open element, and no other. */
  protected showSelection(): void {
    const openIcon = this.openedId && this.getIconOf(this.openedId)
    for (const icon of this.icons) {
      const isOpen = icon === openIcon
      icon.classList.toggle('kesto-state-selected', isOpen)
      if (!icon.ariaHasPopup) icon.ariaPressed = String(isOpen)
    }
  }

  _onIconClick(icon: IconNode): void {
    const { config } = icon
    const hadMenu = icon.ariaExpanded === 'true'
    this._closeDropMenu()
    if (isDropDown(config)) {
      if (!hadMenu) this._openDropMenu(icon)
    } else if (this.openedId === config.id) void this.opener.close(config.id)
    else this.opener.switchTo(config)
  }

  /** The menu that is open. */
  get dropMenuNode(): HTMLElement | undefined {
    return this.dropMenu?.isOpen ? this.dropMenu.domNode : undefined
  }

  _openDropMenu(icon: IconNode): void {
    const { label = '' } = icon.config
    const menu = (this.dropMenu = new Menu(label, { baseClass: 'kesto-drop-menu kesto-main-background' }))
    menu.domNode.title = label
    menu.domNode.append(...getVisibleWidgets(icon.config).map((widget) => this._createDropMenuItem(widget)))
    menu.open(icon)
    this.morePane?.hide()
  }

  _closeDropMenu(): void {
    this.dropMenu?.close()
  }

  _createDropMenuItem(config: WidgetElement): HTMLElement {
    const { label = '', icon = '' } = config
    const isOpen = this.openedId === config.id
    const item = Object.assign(make('button', 'menu-item', { type: 'button', title: label }), { config })
    item.setAttribute('role', 'menuitem')
    if (isOpen) item.ariaCurrent = 'true'
    const text = make('span', 'label kesto-float-leading')
    showMarkup(text, label)
    item.append(showIcon(make('img', 'kesto-float-leading', { alt: '' }), icon), text)
    item.addEventListener('click', () => {
      // A widget without a panel has no other button that closes it.
      if (isOpen) void this.opener.close(config.id)
      else this.opener.switchTo(config)
    })
    return item
  }

  _showMorePane(): void {
    this.morePane?.destroy()
    this.moreIconPaneCoverNode?.remove()
    this._closeDropMenu()
    const pane = this.createMorePane(this.shownElements.slice(this.headerIconCount))
    this.morePane = pane
    this.moreIconPaneCoverNode = this._createCoverNode()
    pane.placeAt(kestoConfig.mapId)
    pane.startup()
    pane.domNode.querySelector('button')?.focus()
    pane.own(
      after(pane, 'onNodeClicked', ({ config }) => {
        this._moveConfigToHeader(config)
        this._createIconNodes(this.getBox())
        const icon = this._getIconNodeById(config.id)
        if (!icon) return
        icon.focus()
        this._onIconClick(icon)
      }),
    )
    pane.own(
      after(pane, 'hide', () => {
        this.moreIconPaneCoverNode?.remove()
        if (pane.domNode.contains(document.activeElement)) this.icons.at(-1)?.focus()
      }),
    )
  }

  protected createMorePane(items: ConfigElement[]): PopupTileNodes {
    return new PopupTileNodes({ items, label: this.getMoreConfig().label })
  }

  /** Dims the map. A click on it closes the tiles. */
  _createCoverNode(): HTMLElement {
    const cover = make('div', 'kesto-header-more-cover')
    cover.addEventListener('click', () => this.morePane?.hide())
    document.getElementById(kestoConfig.mapId)!.append(cover)
    return cover
  }

  /** Swaps an element without an icon with the last one that has an icon. */
  _moveConfigToHeader(config: ConfigElement): void {
    const elements = this.shownElements
    const last = elements[this.headerIconCount - 1]
    const selected = elements.find(({ id }) => id === config.id)
    if (!last || !selected || elements.indexOf(selected) < this.headerIconCount) return
    // In some configurations, several elements have the same index, or none.
    for (const [index, { id }] of elements.entries()) this.overrideElement(id, { index })
    this.overrideElement(last.id, { index: elements.indexOf(selected) })
    this.overrideElement(selected.id, { index: elements.indexOf(last) })
  }

  override revealIcons(id: string): (Element | undefined)[] {
    return [this.getIconOf(id)]
  }

  override destroy(): void {
    this.morePane?.destroy()
    this.moreIconPaneCoverNode?.remove()
    this._closeDropMenu()
    super.destroy()
  }
}

/** A group with only one widget opens it without a menu. */
function isDropDown(config: ConfigElement): boolean {
  return !!config.widgets && config.openType !== 'openAll' && getVisibleWidgets(config).length > 1
}
