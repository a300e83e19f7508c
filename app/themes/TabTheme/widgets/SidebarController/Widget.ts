import type { ConfigElement, Position, WidgetElement } from 'kesto/AppConfig'
import BaseWidget, { type WindowState } from 'kesto/BaseWidget'
import PoolControllerMixin, { isOrHas } from 'kesto/PoolControllerMixin'
import labelPanelButton from 'kesto/utils/labelPanelButton'
import { getPositionStyle } from 'kesto/utils/position'
import showIcon from 'kesto/utils/showIcon'
import MapMover from 'themes/shared/MapMover'
import onPress from 'themes/shared/onPress'
import PoolOpener, { hasContent, isOffPanel } from 'themes/shared/PoolOpener'
import { shift } from 'toolkit/fade'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import navigateWithArrows, { horizontalArrows, verticalArrows } from 'toolkit/navigateWithArrows'
import type texts from './nls/strings.json'
import template from './template'
import './css/style.css'

/** Represents the elements that have no tab of their own. */
interface MoreElement {
  id: string
  label: string
  icon: string
  flag: 'more'
  groups: ConfigElement[]
}

interface Tab {
  config: ConfigElement | MoreElement
  flag?: 'more'
  selected: boolean
  content: HTMLElement
  titleNode: HTMLElement
  contentPane: HTMLElement
}

const maxTabs = 5

/** The distance between the sidebar and widgets that it opens on the map, in pixels. */
const gap = 10

/** Opens the pool's elements in tabs beside the map. When folded, it is a strip of their icons. */
export default class Widget extends PoolControllerMixin(BaseWidget<typeof texts>) {
  static override baseClass = 'kesto-widget-sidebar-controller kesto-main-background'
  static override templateString = template

  tabs: Tab[] = []
  moreTab = false
  /** Whether the list of the elements without a tab is open. */
  moreTabOpened = false
  /** The tab whose element fills the sidebar, unless that element is from the list. */
  currentTab?: Tab
  /** The element last selected from the list. */
  currentOtherGroup?: ConfigElement
  minWidth = 48
  animTime = 250
  override windowState: WindowState = 'minimized'
  override moveTopOnActive = false

  minStateNode = this.attached('minStateNode')
  maxStateNode = this.attached('maxStateNode')
  titleListNode = this.attached('titleListNode')
  contentListNode = this.attached('contentListNode')
  otherGroupNode = this.attached('otherGroupNode')
  doResizeNode = this.attached('doResizeNode')
  private mapMover = new MapMover(this.map?.root)
  /** One element at a time is open in the sidebar, and one without a panel on the map. */
  private sidebarOpener = new PoolOpener(this)
  private mapOpener = new PoolOpener(this)

  override postCreate(): void {
    super.postCreate()
    this.own(this.mapOpener.on('change', () => this.showSelection()))
    this.own(this.sidebarOpener.on('close', () => queueMicrotask(() => this.foldIfEmpty())))
    // This event also fires if the element couldn't be opened. The user has seen an error then.
    this.own(this.sidebarOpener.on('open', () => this.foldIfEmpty()))
    this.own(this.sidebarOpener.on('reopen', (element) => this.showReopened(element)))
    this.own(navigateWithArrows(this.minStateNode, '.title-node', verticalArrows))
    this.own(navigateWithArrows(this.titleListNode, '.title-node', horizontalArrows))
    this.own(navigateWithArrows(this.otherGroupNode, '.other-group', verticalArrows))
    this.listen(window, 'resize', () => this.resize())
    this.listen(this.doResizeNode, 'click', () => {
      const isFolded = this.windowState === 'minimized'
      this.widgetManager.changeWindowStateTo(this, isFolded ? 'normal' : 'minimized')
    })
    // A click on the edge of the contents, visible beside the list, closes the list. The contents themselves are inert.
    this.listen(this.domNode, 'click', ({ target }) => {
      if (this.moreTabOpened && target === this.domNode) this.dismissOtherGroups()
    })
    this.listen(this.otherGroupNode, 'keydown', ({ key }) => {
      if (key === 'Escape') this.dismissOtherGroups()
    })
  }

  override startup(): void {
    super.startup()
    const id = this.createTabs()
    // Without any panel, the unfolded sidebar would be empty.
    this.doResizeNode.hidden = this.firstPanelIndex < 0
    this.resize()
    this.setOpenedIds([id])
  }

  // Tabs

  /** Returns the ID of the element that opens at the start. */
  createTabs(): string {
    const others = this.getAllConfigs().filter(hasContent)
    this.moreTab = others.length > maxTabs
    const tabbed = others.splice(0, this.moreTab ? maxTabs - 1 : maxTabs)
    for (const element of tabbed) this.createTab(element)
    const icon = `${this.folderUrl}images/more_tab_icon.png`
    if (this.moreTab) this.createTab({ id: '', label: this.nls.more, flag: 'more', icon, groups: others })
    const [tabElement, listElement] = [tabbed, others].map((list) =>
      list.filter(({ openAtStart }) => openAtStart).at(-1),
    )
    return (tabElement ?? listElement)?.id ?? ''
  }

  private createTab(config: Tab['config']): void {
    for (const strip of [this.minStateNode, this.titleListNode]) strip.append(this._createTitleNode(config))
    const flag = 'flag' in config ? config.flag : undefined
    this.tabs.push({ config, flag, selected: false, ...this._createContentNode() })
  }

  _createTitleNode({ id, label = '', icon }: Tab['config']): HTMLElement {
    const index = this.tabs.length
    const title = make('button', 'title-node', { type: 'button', title: stripHTML(label) })
    title.setAttribute('settingid', id)
    title.setAttribute('i', String(index))
    title.tabIndex = index ? -1 : 0
    title.append(make('span', 'tab-indicator'), showIcon(make('img', '', { alt: '' }), icon))
    onPress(title, () => this.onSelect(index))
    return title
  }

  _createContentNode(): Pick<Tab, 'content' | 'titleNode' | 'contentPane'> {
    const content = make('div', 'content-node', { hidden: true })
    const titleNode = make('h2', 'content-title kesto-ellipsis', { hidden: true })
    const contentPane = make('div', 'content-pane')
    content.append(titleNode, contentPane)
    this.contentListNode.append(content)
    return { content, titleNode, contentPane }
  }

  /** The tab that an element, or a widget of a group, belongs to. */
  private tabOf(id: string): Tab | undefined {
    return this.tabs.find(({ config }) => ('flag' in config ? config.groups : [config]).some(isOrHas(id)))
  }

  /** The node that contains an element's panel. */
  getPaneOf(id: string): HTMLElement | undefined {
    return this.tabOf(id)?.contentPane
  }

  getSelectedIndex(): number {
    return this.tabs.findIndex(({ selected }) => selected)
  }

  private onSelect(index: number): void {
    const { config } = this.tabs[index]!
    if (!('flag' in config) && isOffPanel(config)) {
      this.toggleOnMap(config)
      return
    }
    const wasFolded = this.windowState === 'minimized'
    if (wasFolded) this._resizeToMax()
    if (wasFolded) this.focusTitle(index)
    this.selectTab(index)
  }

  /** An element that opens on the map doesn't replace the contents of the sidebar. */
  selectTab(index: number): void {
    const tab = this.tabs[index]
    if (!tab) return
    if ('flag' in tab.config) {
      this.markSelected(tab)
      // The open element stays until another one is selected, so that looking at the list loses nothing.
      this.showMoreTabContent(tab.config.groups)
    } else if (isOffPanel(tab.config)) this.showGroupContent(tab.config, tab)
    else {
      this.currentTab = tab
      this.showTabContent(tab)
      this.showGroupContent(tab.config, tab)
    }
  }

  private showTabContent(tab: Tab): void {
    for (const { content } of this.tabs) content.hidden = content !== tab.content
    this.markSelected(tab)
  }

  private markSelected(tab: Tab): void {
    for (const other of this.tabs) other.selected = other === tab
    this.showSelection()
  }

  private showSelection(): void {
    const { openedId } = this.mapOpener
    for (const [index, tab] of this.tabs.entries()) {
      const isOnMap = !!openedId && tab === this.tabOf(openedId)
      this.minStateNode.children[index]!.ariaPressed = String(isOnMap)
      this.titleListNode.children[index]!.ariaPressed = String(isOnMap || tab.selected)
      this.titleListNode.children[index]!.classList.toggle('kesto-state-selected', tab.selected)
    }
  }

  private focusTitle(index: number): void {
    const strip = this.windowState === 'minimized' ? this.minStateNode : this.titleListNode
    const title = strip.children[index] as HTMLElement
    title.focus()
  }

  // Elements

  showGroupContent(element: ConfigElement, tab: Tab): void {
    if (isOffPanel(element)) {
      this._resizeToMin()
      this.mapOpener.switchTo(element)
      return
    }
    const isGroup = (element.widgets?.length ?? 0) > 1
    tab.titleNode.textContent = isGroup ? stripHTML(element.label) : ''
    tab.titleNode.hidden = !isGroup
    if (this.sidebarOpener.openedId !== element.id) this.sidebarOpener.switchTo(element)
  }

  /** Shows an element that reopened by itself. While hidden, it couldn't be used, but would keep the map's clicks. */
  private showReopened(element: ConfigElement): void {
    const tab = this.tabOf(element.id)!
    this.currentTab = tab.flag ? undefined : tab
    if (tab.flag) this.currentOtherGroup = element
    this.showTabContent(tab)
    this._resizeToMax()
  }

  /** The element that fills the sidebar, or will again when it is unfolded. */
  private get currentElement(): ConfigElement | undefined {
    return this.currentTab ? (this.currentTab.config as ConfigElement) : this.currentOtherGroup
  }

  private toggleOnMap(element: WidgetElement): void {
    const { openedId } = this.mapOpener
    const tab = this.tabOf(element.id)!
    if (openedId === element.id) void this.mapOpener.close(openedId)
    else this.showGroupContent(element, tab)
    this.focusTitle(this.tabs.indexOf(tab))
  }

  positionOffPanelWidget(widget: BaseWidget): void {
    widget.setPosition(this._getOffPanelPosition(widget.id, this.widgetManager.getWidgetMarginBox(widget)))
  }

  /** Returns a position on the map beside the icon, as far as the map's height allows. */
  _getOffPanelPosition(id: string, { h }: { h: number }): Position {
    const map = document.getElementById(kestoConfig.mapId)!.getBoundingClientRect()
    const icon = this.minStateNode.children[this.tabs.indexOf(this.tabOf(id)!)]!.getBoundingClientRect()
    const top = Math.max(gap, Math.min(icon.top - map.top, map.height - h - gap))
    return { relativeTo: 'map', left: gap, top, zIndex: 101 }
  }

  _hideOffPanelWidgets(): void {
    if (this.mapOpener.openedId) void this.mapOpener.close(this.mapOpener.openedId)
  }

  override getOpenedIds(): string[] {
    return [this.mapOpener.openedId, this.sidebarOpener.openedId].filter(Boolean)
  }

  override setOpenedIds(ids: string[]): void {
    for (const id of ids) {
      const element = this.getAllConfigs().find(isOrHas(id))
      const tab = element && this.tabOf(id)
      if (!tab) continue
      if (isOffPanel(element)) {
        if (this.mapOpener.openedId !== id) this.showGroupContent(element, tab)
        continue
      }
      if (this.windowState === 'minimized') this._resizeToMax()
      if (tab.flag) this._addGroupToMoreTab(element)
      else this.selectTab(this.tabs.indexOf(tab))
    }
  }

  // The list of the elements without a tab

  showMoreTabContent(groups: ConfigElement[]): void {
    const list = this.otherGroupNode
    list.replaceChildren(
      this._createOtherGroupPaneTitle(),
      ...groups.map((element) => this._createMoreGroupNode(element)),
    )
    if (list.hidden) list.style.translate = `${isRTL ? -this.getWidth() : this.getWidth()}px`
    list.hidden = false
    this.setListOpen(true)
    list.querySelector<HTMLElement>('.other-group')?.focus({ preventScroll: true })
    void this.slideTo(this.minWidth - this.getWidth(), this.minWidth)
  }

  _createOtherGroupPaneTitle(): HTMLElement {
    const title = make('div', 'other-group-pane-title')
    const close = make('button', 'close', { type: 'button' })
    labelPanelButton(close, 'close')
    close.addEventListener('click', () => this.dismissOtherGroups())
    title.append(make('h2', 'text', { textContent: this.nls.otherPanels }), close)
    return title
  }

  _createMoreGroupNode(element: ConfigElement): HTMLElement {
    const { id, label, icon } = element
    const entry = make('button', 'other-group', { type: 'button' })
    entry.ariaPressed = String(this.getOpenedIds().includes(id))
    entry.append(
      showIcon(make('img', 'other-group-icon', { alt: '' }), icon),
      make('span', 'other-group-title kesto-ellipsis', { textContent: stripHTML(label) }),
      make('span', 'other-group-choose'),
    )
    onPress(entry, () => void this._onOtherGroupClick(element))
    return entry
  }

  async _onOtherGroupClick(element: ConfigElement): Promise<void> {
    if (isOffPanel(element)) {
      this.dismissOtherGroups()
      this.toggleOnMap(element)
      return
    }
    if (this.currentOtherGroup?.id !== element.id) await this.slideTo(-this.getWidth(), 0)
    if (this.moreTabOpened && !this.destroyed) this._addGroupToMoreTab(element)
  }

  _addGroupToMoreTab(element: ConfigElement): void {
    const index = maxTabs - 1
    this.currentTab = undefined
    this.currentOtherGroup = element
    this.showTabContent(this.tabs[index]!)
    if (this.moreTabOpened) this._hideOtherGroupPane()
    this.showGroupContent(element, this.tabs[index]!)
  }

  /** Closes the list without selecting anything. */
  private dismissOtherGroups(): void {
    if (this.currentElement) this._hideOtherGroupPane()
    else this.widgetManager.minimizeWidget(this)
  }

  _hideOtherGroupPane(): void {
    this.setListOpen(false)
    if (this.otherGroupNode.contains(document.activeElement)) this.focusTitle(maxTabs - 1)
    if (this.currentTab) this.markSelected(this.currentTab)
    void this.slideTo(0, this.getWidth()).then(() => {
      if (this.moreTabOpened) return
      this.otherGroupNode.hidden = true
      this.maxStateNode.style.translate = ''
    })
  }

  /** Opens or closes the list. While it's open, the keyboard can't reach what it covers. */
  private setListOpen(isOpen: boolean): void {
    this.moreTabOpened = this.maxStateNode.inert = this.doResizeNode.inert = isOpen
  }

  /** Slides the contents and the list to these distances from the sidebar's leading edge, in pixels. */
  private slideTo(contentsOffset: number, listOffset: number): Promise<unknown> {
    const sign = isRTL ? -1 : 1
    const animations = [
      shift(this.maxStateNode, sign * contentsOffset, 0, this.animTime),
      shift(this.otherGroupNode, sign * listOffset, 0, this.animTime),
    ]
    return Promise.all(animations.map(({ finished }) => finished))
  }

  // Folding and unfolding

  /** The width of the unfolded sidebar. If the page is zoomed in very far, only a strip of the map remains. */
  getWidth(): number {
    const { clientWidth } = document.getElementById(kestoConfig.layoutId)!
    const width = Math.min(380, Math.max(280, Math.round(clientWidth * 0.45)))
    return isPortraitPhone() ? clientWidth : Math.min(width, clientWidth)
  }

  override onMinimize(): void {
    this._resizeToMin()
  }

  /** An unfolded sidebar always shows something. */
  override onNormalize(): void {
    this._resizeToMax()
    if (!this.currentElement) this.selectTab(this.firstPanelIndex)
  }

  private get firstPanelIndex(): number {
    return this.tabs.findIndex(({ config }) => !('flag' in config) && !isOffPanel(config))
  }

  /** Folds the sidebar if it's empty. Another widget may have closed the panel to show something in its place. */
  private foldIfEmpty(): void {
    const isEmpty = this.windowState !== 'minimized' && !this.sidebarOpener.openedId
    if (isEmpty && !this.destroyed) this.widgetManager.minimizeWidget(this)
  }

  override onMaximize(): void {
    this.onNormalize()
  }

  _resizeToMin(): void {
    this.setWindowState('minimized')
    this.resize()
    if (this.moreTabOpened) this._hideOtherGroupPane()
    if (this.sidebarOpener.openedId) void this.sidebarOpener.close(this.sidebarOpener.openedId)
  }

  _resizeToMax(): void {
    if (this.windowState === 'minimized') this.setWindowState('normal')
    if (this.moreTabOpened) this._hideOtherGroupPane()
    this.resize()
    const { currentElement } = this
    if (currentElement) this.showGroupContent(currentElement, this.tabOf(currentElement.id)!)
  }

  /** The map begins where the sidebar ends. On a phone in portrait, the sidebar slides up over the map instead. */
  override resize(): void {
    if (!this.started) return
    const isFolded = this.windowState === 'minimized'
    const slidesUp = !isFolded && isPortraitPhone()
    const width = isFolded ? this.minWidth : this.getWidth()
    const position = slidesUp ? { ...this.position, top: '50%', width } : { ...this.position, width }
    Object.assign(this.domNode.style, getPositionStyle(position))
    this.minStateNode.hidden = !isFolded
    this.maxStateNode.hidden = isFolded
    this.showFolded(isFolded, slidesUp)
    this.mapMover.move({ left: slidesUp ? 0 : width })
    this.panelManager.getPanelById(`${this.sidebarOpener.openedId}_panel`)?.resize()
  }

  private showFolded(isFolded: boolean, slidesUp: boolean): void {
    this.domNode.classList.toggle('folded', isFolded)
    this.domNode.classList.toggle('from-below', slidesUp)
    labelPanelButton(this.doResizeNode, isFolded ? 'unfold' : 'fold')
    this.doResizeNode.ariaExpanded = String(!isFolded)
    this.doResizeNode.firstElementChild!.className = isFolded === isRTL ? 'left-arrow' : 'right-arrow'
  }

  override revealIcons(id: string): (Element | undefined)[] {
    const index = this.tabs.indexOf(this.tabOf(id)!)
    return [this.minStateNode, this.titleListNode].map((strip) => strip.children[index])
  }

  override destroy(): void {
    this.mapMover.move({ left: 0 })
    this.mapMover.finish()
    super.destroy()
  }
}

function isPortraitPhone(): boolean {
  const { clientWidth, clientHeight } = document.getElementById(kestoConfig.layoutId)!
  return appInfo.isRunInMobile && clientHeight > clientWidth
}
