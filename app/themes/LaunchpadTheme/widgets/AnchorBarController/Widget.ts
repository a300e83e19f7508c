import BaseWidget from 'kesto/BaseWidget'
import PoolControllerMixin from 'kesto/PoolControllerMixin'
import PoolOpener, { hasContent } from 'themes/shared/PoolOpener'
import positionBesideIcon from 'themes/shared/positionBesideIcon'
import { after } from 'toolkit/aspect'
import make from 'toolkit/make'
import navigateWithArrows, { horizontalArrows } from 'toolkit/navigateWithArrows'
import type LaunchpadPanel from '../../panels/LaunchpadPanel/Panel'
import fitBar from './fitBar'
import GroupItems from './GroupItems'
import IconItem from './IconItem'
import type texts from './nls/strings.json'
import PopupMoreNodes from './PopupMoreNodes'
import './css/style.css'

const template = `
<div>
  <button type="button" class="previousBtn" tabindex="-1" data-attach-point="previousButton"></button>
  <div class="docker" role="toolbar" aria-label="\${label}" data-attach-point="iconGroupNode"></div>
  <button type="button" class="nextBtn" tabindex="-1" data-attach-point="nextButton"></button>
</div>`

/** Shows the pool's icons along the bottom of the map. Their panels open side by side. */
export default class Widget extends PoolControllerMixin(BaseWidget<typeof texts>) {
  static override baseClass = 'kesto-anchorbar-controller'
  static override templateString = template

  override moveTopOnActive = false
  iconList: IconItem[] = []
  groupList: GroupItems[] = []
  popupMore?: PopupMoreNodes
  /** The index of the first icon that is visible on a desktop. */
  #firstIndex = 0
  #capacity = 0
  #moreIcon?: IconItem
  /** Icons that don't fit in the bar on a phone. */
  #hiddenIcons: IconItem[] = []
  #cover?: HTMLElement
  private iconGroupNode = this.attached('iconGroupNode')
  private previousButton = this.attached<HTMLButtonElement>('previousButton')
  private nextButton = this.attached<HTMLButtonElement>('nextButton')
  private opener = new PoolOpener(this)

  override postCreate(): void {
    super.postCreate()
    const elements = this.getAllConfigs().filter(hasContent)
    this.iconList = elements.map((element, index) => this.own(new IconItem(element, index)))
    for (const icon of this.iconList) {
      if (icon.isGroup) this.createGroup(icon)
      else icon.on('nodeClick', () => this.toggle(icon))
    }
    this.previousButton.title = this.previousButton.ariaLabel = this.nls.previous
    this.nextButton.title = this.nextButton.ariaLabel = this.nls.next
    this.listen(this.previousButton, 'click', () => this._previous())
    this.listen(this.nextButton, 'click', () => this._next())
    this.own(navigateWithArrows(this.iconGroupNode, 'button', horizontalArrows))
    // The keyboard can also reach icons that aren't visible.
    this.listen(this.iconGroupNode, 'focusin', ({ target }) => this.bringIntoView(target as HTMLElement))
    this.own(this.opener.on('change', () => this.updateOpened()))
    this.own(this.opener.on('open', ({ id }) => this.positionPanel(id)))
  }

  private createGroup(icon: IconItem): void {
    // The group's widgets open separately, even if other code requests one of them.
    this.overrideElement(icon.config.id, { openType: 'dropDown' })
    const group = this.own(new GroupItems(icon.markAsPopupButton()))
    group.placeAt(kestoConfig.mapId)
    group.on('groupItemClicked', (item) => {
      this.toggle(item)
      // The group's window would cover a widget without a panel, and on a phone, panels as well.
      if (appInfo.isRunInMobile || !item.hasPanel) group.close()
    })
    icon.on('nodeClick', () => {
      this.popupMore?.hide()
      if (icon.isOpen) group.close()
      else group.open(this.domNode)
    })
    this.groupList.push(group)
  }

  override startup(): void {
    super.startup()
    this.resize()
    this.watchSize(() => this.resize(), document.getElementById(kestoConfig.mapId)!)
    const first = this.iconList.find(({ config }) => config.openAtStart === true)
    if (!first || first.isOpen) return
    this.bringIntoView(first.domNode)
    first.domNode.click()
  }

  override onOpen(): void {
    if (!this.iconList.length && this.appConfig.mode !== 'config') this.widgetManager.closeWidget(this)
  }

  // The bar

  override resize(): void {
    if (!this.started) return
    const isPhone = appInfo.isRunInMobile
    const map = document.getElementById(kestoConfig.mapId)!
    const { width, capacity, margin } = fitBar(map.clientWidth, this.iconList.length, isPhone)
    this.#capacity = capacity
    this.domNode.classList.toggle('mobile', isPhone)
    this.domNode.style.width = `${width}px`
    this.domNode.style.setProperty('--icon-margin', `${margin}px`)
    this.popupMore?.hide()
    if (isPhone) this.arrangeOnPhone()
    else {
      this.fillBar(this.iconList)
      this.showFrom(this.#firstIndex)
    }
    for (const id of this.opener.openedIds) {
      const widget = this.widgetManager.getWidgetById(id)
      if (widget && !widget.getPanel()) this.positionOffPanelWidget(widget)
    }
  }

  /** If not all icons fit, the last slot is for the icon that shows the others. */
  private arrangeOnPhone(): void {
    const { iconList } = this
    const hasMore = this.#capacity < iconList.length
    const shown = hasMore ? iconList.slice(0, this.#capacity - 1) : iconList
    for (const icon of iconList) icon.domNode.classList.remove('out')
    this.#hiddenIcons = iconList.slice(shown.length)
    this.#moreIcon ??= this.createMoreIcon()
    this.fillBar(hasMore ? [...shown, this.#moreIcon] : shown)
  }

  /** If the icons are the same as before, they stay untouched and keep the focus. */
  private fillBar(icons: IconItem[]): void {
    const nodes = icons.map(({ domNode }) => domNode)
    const { children } = this.iconGroupNode
    if (children.length === nodes.length && nodes.every((node, index) => node === children[index])) return
    this.iconGroupNode.replaceChildren(...nodes)
    for (const node of nodes) node.tabIndex = node === nodes[0] ? 0 : -1
  }

  private createMoreIcon(): IconItem {
    const icon = `${this.folderUrl}images/more_icon.svg`
    const moreIcon = new IconItem(
      { id: 'show_more_widget_icons', label: this.nls.more, icon },
      this.#capacity,
    )
    moreIcon.on('nodeClick', () => (moreIcon.isOpen ? this.popupMore?.hide() : this.showMore(moreIcon)))
    return this.own(moreIcon.markAsPopupButton())
  }

  /** Shows icons from this one on, or the last ones if there aren't enough after it. */
  private showFrom(firstIndex: number): void {
    const maxFirstIndex = this.iconList.length - this.#capacity
    this.#firstIndex = Math.max(0, Math.min(firstIndex, maxFirstIndex))
    for (const [index, { domNode }] of this.iconList.entries())
      domNode.classList.toggle('out', index < this.#firstIndex || index >= this.#firstIndex + this.#capacity)
    this.previousButton.disabled = this.#firstIndex === 0
    this.nextButton.disabled = this.#firstIndex === maxFirstIndex
  }

  _previous(): void {
    this.showFrom(this.#firstIndex - 1)
  }

  _next(): void {
    this.showFrom(this.#firstIndex + 1)
  }

  private bringIntoView(node: HTMLElement): void {
    if (!node.matches('.out')) return
    const index = this.iconList.findIndex(({ domNode }) => domNode === node)
    this.showFrom(index - Math.floor(this.#capacity / 2))
  }

  private showMore(moreIcon: IconItem): void {
    const map = document.getElementById(kestoConfig.mapId)!
    const popup = new PopupMoreNodes(this.#hiddenIcons, this.nls.more)
    this.#cover = make('div', 'kesto-header-more-cover')
    this.#cover.addEventListener('click', () => popup.hide())
    map.append(this.#cover)
    this.popupMore = popup
    moreIcon.setOpened(true)
    popup.placeAt(map)
    popup.startup()
    popup.domNode.querySelector('button')?.focus()
    popup.own(after(popup, 'hide', () => this.closeMore(moreIcon)))
  }

  private closeMore(moreIcon: IconItem): void {
    const popup = this.popupMore
    if (!popup) return
    this.popupMore = undefined
    this.#cover?.remove()
    if (popup.domNode.contains(document.activeElement)) moreIcon.domNode.focus()
    moreIcon.setOpened(false)
    popup.destroy()
  }

  // Open widgets

  override getOpenedIds(): string[] {
    const groups = this.groupList.filter(({ icon }) => icon.isOpen)
    return [...this.opener.openedIds, ...groups.map(({ icon }) => icon.config.id)]
  }

  override setOpenedIds(ids: string[]): void {
    for (const id of ids) {
      const icon = this.allIcons.find(({ config }) => config.id === id)
      if (icon && !icon.isOpen) icon.domNode.click()
    }
  }

  /** Icons in the bar come first, then those in groups. */
  private get allIcons(): IconItem[] {
    return [...this.iconList, ...this.groupList.flatMap(({ itemList }) => itemList)]
  }

  private updateOpened(): void {
    for (const icon of this.allIcons) {
      if (!icon.isGroup) icon.setOpened(this.opener.isOpened(icon.config.id))
    }
  }

  private toggle(icon: IconItem): void {
    this.popupMore?.hide()
    const { config } = icon
    if (icon.isOpen) {
      void this.opener.close(config.id)
      return
    }
    icon.panelIndex = this._calPanelIndex()
    void this.opener.open(icon.hasPanel ? icon.getConfigForPanel() : config)
  }

  /** The first position that no open panel has. */
  _calPanelIndex(): number {
    const open = this.allIcons.filter((icon) => icon.isOpen && icon.hasPanel)
    const taken = new Set(open.map(({ panelIndex }) => panelIndex))
    let index = 0
    while (taken.has(index)) index++
    return index
  }

  /** Moves a panel that reopens to the position that is free now. */
  private positionPanel(id: string): void {
    const icon = this.allIcons.find(({ config, isOpen }) => isOpen && config.id === id)
    const panel = this.panelManager.getPanelById(`${id}_panel`) as LaunchpadPanel | undefined
    if (icon?.hasPanel) panel?.setPosition(icon.getConfigForPanel().panel!.position!)
  }

  positionOffPanelWidget(widget: BaseWidget): void {
    const group = this.groupList.find(({ itemList }) =>
      itemList.some(({ config }) => config.id === widget.id),
    )
    const icon = group?.icon ?? this.iconList.find(({ config }) => config.id === widget.id)
    const isShown = (node?: HTMLElement) => node?.offsetParent && !node.matches('.out')
    const shown = [icon?.domNode, this.#moreIcon?.domNode].find(isShown)
    positionBesideIcon(shown ?? this.domNode, this.domNode, widget)
  }

  override revealIcons(id: string): (Element | undefined)[] {
    return [this.iconList.find(({ config }) => config.id === id)?.domNode]
  }

  override destroy(): void {
    this.popupMore?.hide()
    super.destroy()
  }
}
