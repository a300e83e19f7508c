import type { Position } from 'kesto/AppConfig'
import type BaseWidget from 'kesto/BaseWidget'
import DropMenu, { type DropMenuItem } from 'kesto/controls/DropMenu'
import LoadingIndicator from 'kesto/controls/LoadingIndicator'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import showMarkup from 'toolkit/showMarkup'
import { type DeniedItem, denyItems } from './deniedItems'
import { deniedByConfig, hasMenu, type LayerListConfig } from './LayerListConfig'
import { getMenuItems } from './menuItems'
import type texts from './nls/strings.json'
import PopupMenuInfo from './PopupMenuInfo'
import TransparencyPanel from './TransparencyPanel'

interface Options {
  _layerInfo: LayerInfo
  /** A click in this element closes the menu. */
  box: HTMLElement | null
  layerListWidget: BaseWidget<typeof texts>
  _config: LayerListConfig
}

/** The button in a layer's row that opens the layer's menu. */
export default class PopupMenu extends DropMenu {
  popupMenuInfo?: PopupMenuInfo
  _deniedItems: DeniedItem[] = []
  _layerInfo: LayerInfo
  #widget: BaseWidget<typeof texts>
  #deniedByConfig: DeniedItem[]
  #loading?: LoadingIndicator
  #transparency?: TransparencyPanel
  /** Identifies the menu opening that waits for the layer's responses. */
  #opening?: object

  constructor({ _layerInfo, box, layerListWidget, _config }: Options) {
    super({ box, label: _layerInfo.title })
    this._layerInfo = _layerInfo
    this.#widget = layerListWidget
    this.#deniedByConfig = deniedByConfig(_config)
    const denied = ['separator', ...this.#deniedByConfig.map(({ key }) => key)]
    const hasItems = getMenuItems(_layerInfo, layerListWidget.nls).some(
      ({ key = '' }) => !denied.includes(key),
    )
    this.domNode.hidden = !hasMenu(_config) || !hasItems
  }

  /** Does nothing, because the list handles the click. */
  override _onBtnClick(): void {}

  /** The menu stays open while the user turns layers on and off. */
  protected override staysOpenFor(pressed: Node): boolean {
    return !!(pressed as Element).closest('.div-select')
  }

  /** Ignores further clicks until the layer has responded. If the menu is closed before that, it doesn't open. */
  override async openDropMenu(): Promise<void> {
    if (this.#opening) return
    const opening = {}
    this.#opening = opening
    this.#loading ??= this.own(new LoadingIndicator().placeAt(this))
    this.#loading.show()
    try {
      this.popupMenuInfo ??= await PopupMenuInfo.create(this._layerInfo, this.#widget)
      const denied = await this.popupMenuInfo.getDeniedItems()
      if (this.#opening !== opening || this.destroyed) return
      this._deniedItems = [...this.#deniedByConfig, ...denied]
      this.open(this.popupMenuInfo)
    } catch (error) {
      console.error(error)
    }
    if (this.#opening === opening) this.endOpening()
  }

  private open(menuInfo: PopupMenuInfo): void {
    if (!this.dropMenuNode) this.items = menuInfo.getDisplayItems()
    const menu = (this.dropMenuNode ??= this._createDropMenuNode())
    this.updateItems()
    denyItems(menu, this._deniedItems)
    const isKeyboardClick = this.btnNode.matches(':focus-visible')
    super.openDropMenu()
    const nodes = [...menu.querySelectorAll<HTMLElement>('[role="menuitem"]')]
    if (isKeyboardClick) nodes.find((node) => node.offsetHeight)?.focus()
  }

  private endOpening(): void {
    this.#opening = undefined
    this.#loading?.hide()
  }

  override closeDropMenu(): void {
    this.endOpening()
    this.hideTransNode()
    super.closeDropMenu()
  }

  override _createDropMenuNode(): HTMLElement {
    const menu = super._createDropMenuNode()
    // The links in this item are the menu items.
    const links = menu.querySelector('[itemId="url"]')
    links?.setAttribute('role', 'none')
    links?.removeAttribute('tabindex')
    return menu
  }

  /** Below the button, or above it if there isn't enough room. */
  override _getDropMenuPosition(): Position {
    const button = this.btnNode.getBoundingClientRect()
    const height = this.dropMenuNode!.offsetHeight
    const below = button.bottom + 4
    const isBelow = below + height <= document.documentElement.clientHeight
    const top = isBelow ? below : Math.max(0, button.top - 4 - height)
    const containerRect = this.domNode.getBoundingClientRect()
    return { top: top - containerRect.top, right: 4, zIndex: 1, paddingTop: 4, paddingBottom: 4 }
  }

  /** Disabled items do nothing. Listeners decide whether a selection closes the menu. */
  override selectItem(item: DropMenuItem, event?: Event): void {
    event?.stopPropagation()
    if (this._deniedItems.some(({ key }) => key === item.key)) event?.preventDefault()
    else this.emit('onMenuClick', item)
  }

  get isTransNodeShown(): boolean {
    return !!this.#transparency && !this.#transparency.domNode.hidden
  }

  /** Shows the transparency slider below its menu item. */
  showTransNode(opacity = 1): void {
    const menu = this.dropMenuNode
    if (!menu) return
    this.#transparency ??= this.makeTransparencyPanel(menu)
    this.#transparency.show(opacity)
    // The menu is taller now. Keep it on the page, but don't cover its own row.
    const { top } = this.btnNode.getBoundingClientRect()
    const bottomLimit = menu.offsetTop < top ? top - 4 : document.documentElement.clientHeight
    menu.style.top = `${Math.max(0, Math.min(menu.offsetTop, bottomLimit - menu.offsetHeight))}px`
  }

  hideTransNode(): void {
    if (this.#transparency) this.#transparency.domNode.hidden = true
  }

  private makeTransparencyPanel(menu: HTMLElement): TransparencyPanel {
    const panel = this.own(new TransparencyPanel(this.#widget.nls))
    panel.on('change', (newTransValue) =>
      this.emit('onMenuClick', { key: 'transparencyChanged', extraData: { newTransValue } }),
    )
    return panel.placeAt(menu.querySelector<HTMLElement>('[itemId="transparency"]')!, 'after')
  }

  /** Updates the texts of items, and restores links that were removed while an item was disabled. */
  private updateItems(): void {
    const { nls } = this.#widget
    for (const item of this.items) {
      if (item.key === 'controlPopup') {
        const isOn = this._layerInfo.controlPopupInfo.enablePopup === true
        item.label = nls[isOn ? 'removePopup' : 'enablePopup']
      } else if (item.key !== 'url') continue
      showMarkup(this.dropMenuNode!.querySelector(`[itemId="${item.key}"]`)!, item.label)
    }
  }
}
