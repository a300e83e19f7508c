import type { Position } from 'kesto/AppConfig'
import type BaseWidget from 'kesto/BaseWidget'
import DropMenu, { type DropMenuItem } from 'kesto/controls/DropMenu'
import LoadingIndicator from 'kesto/controls/LoadingIndicator'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import showMarkup from 'toolkit/showMarkup'
import { type DeniedItem, denyItems } from './deniedItems'
import { deniedByConfig, type LayerListConfig, offersMenu } from './LayerListConfig'
import { itemsOf } from './menuItems'
import type texts from './nls/strings.json'
import PopupMenuInfo from './PopupMenuInfo'
import TransparencyPanel from './TransparencyPanel'

interface Options {
  _layerInfo: LayerInfo
  /** A click in it closes the menu. */
  box: HTMLElement | null
  layerListWidget: BaseWidget<typeof texts>
  _config: LayerListConfig
}

/** The button of a layer's row, with the menu of what can be done with the layer. */
export default class PopupMenu extends DropMenu {
  popupMenuInfo?: PopupMenuInfo
  _deniedItems: DeniedItem[] = []
  _layerInfo: LayerInfo
  #widget: BaseWidget<typeof texts>
  #deniedByConfig: DeniedItem[]
  #loading?: LoadingIndicator
  #transparency?: TransparencyPanel
  /** Stands for the opening that waits for the layer's answers. */
  #opening?: object

  constructor({ _layerInfo, box, layerListWidget, _config }: Options) {
    super({ box, label: _layerInfo.title })
    this._layerInfo = _layerInfo
    this.#widget = layerListWidget
    this.#deniedByConfig = deniedByConfig(_config)
    const denied = ['separator', ...this.#deniedByConfig.map(({ key }) => key)]
    const isLeft = itemsOf(_layerInfo, layerListWidget.nls).some(({ key = '' }) => !denied.includes(key))
    this.domNode.hidden = !offersMenu(_config) || !isLeft
  }

  /** The row hears of the click. */
  override _onBtnClick(): void {}

  /** Layers are switched beside it. */
  protected override staysFor(pressed: Node): boolean {
    return !!(pressed as Element).closest('.div-select')
  }

  /** Clicks while the layer is asked share one opening; one that isn't wanted any more opens nothing. */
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
    this.renewItems()
    denyItems(menu, this._deniedItems)
    const isByKeyboard = this.btnNode.matches(':focus-visible')
    super.openDropMenu()
    const nodes = [...menu.querySelectorAll<HTMLElement>('[role="menuitem"]')]
    if (isByKeyboard) nodes.find((node) => node.offsetHeight)?.focus()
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
    // The links themselves are what can be chosen.
    const links = menu.querySelector('[itemId="url"]')
    links?.setAttribute('role', 'none')
    links?.removeAttribute('tabindex')
    return menu
  }

  /** Below the button, or above it where the page ends. */
  override _getDropMenuPosition(): Position {
    const button = this.btnNode.getBoundingClientRect()
    const height = this.dropMenuNode!.offsetHeight
    const below = button.bottom + 4
    const isBelow = below + height <= document.documentElement.clientHeight
    const top = isBelow ? below : Math.max(0, button.top - 4 - height)
    const own = this.domNode.getBoundingClientRect()
    return { top: top - own.top, right: 4, zIndex: 1, paddingTop: 4, paddingBottom: 4 }
  }

  /** A denied item does nothing; closing the menu is left to whoever hears of a choice. */
  override selectItem(item: DropMenuItem, event?: Event): void {
    event?.stopPropagation()
    if (this._deniedItems.some(({ key }) => key === item.key)) event?.preventDefault()
    else this.emit('onMenuClick', item)
  }

  get isTransNodeShown(): boolean {
    return !!this.#transparency && !this.#transparency.domNode.hidden
  }

  /** Opens the slider under its item. */
  showTransNode(opacity = 1): void {
    const menu = this.dropMenuNode
    if (!menu) return
    this.#transparency ??= this.makeTransparencyPanel(menu)
    this.#transparency.show(opacity)
    // It grows without leaving the page or covering its own row.
    const { top } = this.btnNode.getBoundingClientRect()
    const end = menu.offsetTop < top ? top - 4 : document.documentElement.clientHeight
    menu.style.top = `${Math.max(0, Math.min(menu.offsetTop, end - menu.offsetHeight))}px`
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

  /** What an item says may have changed, and a denial may have taken its links. */
  private renewItems(): void {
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
