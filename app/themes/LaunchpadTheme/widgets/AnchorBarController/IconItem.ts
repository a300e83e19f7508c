import type { ConfigElement } from 'kesto/AppConfig'
import showIcon from 'kesto/utils/showIcon'
import onPress from 'themes/shared/onPress'
import { getVisibleWidgets, isOffPanel } from 'themes/shared/PoolOpener'
import Control from 'toolkit/Control'
import { stripHTML } from 'toolkit/html'
import type { PanelElement, TilePosition } from '../../panels/LaunchpadPanel/Panel'

const template = `
<button type="button" class="kesto-anchorbar-iconitem">
  <span class="icon-item"><img alt="" data-attach-point="imgNode"></span>
  <span class="status"></span>
  <span class="label" data-attach-point="labelNode"></span>
</button>`

const colorCount = 6

/**
 * The position of the first panel, the size of all panels, and the space between them. These replace the position from
 * a previous theme.
 */
const panelLayout = { top: 120, left: 10, width: 350, height: 480, margin: 10 }

/** The icon of a widget or group: in the bar, on a tile, or in the window of its group. */
export default class IconItem extends Control<{ nodeClick: IconItem }> {
  isOpen = false
  /** The panel's index among the open panels. */
  panelIndex = -1

  constructor(
    public config: ConfigElement,
    private backgroundIndex: number,
  ) {
    super({ template })
    const label = stripHTML(config.label ?? '')
    this.domNode.ariaLabel = this.attached('labelNode').textContent = label
    this.domNode.style.setProperty('--icon-colour', this.color)
    if ('name' in config && config.name) this.domNode.dataset['widgetName'] = config.name
    showIcon(this.attached<HTMLImageElement>('imgNode'), config.icon)
    onPress(this.domNode, () => this.emit('nodeClick', this))
    this.setOpened(false)
  }

  /** A variable, so that the color changes with the style. */
  get color(): string {
    return `var(--launchpad-colour-${this.backgroundIndex % colorCount})`
  }

  /** False for a group with a single widget, which opens at once. */
  get isGroup(): boolean {
    return getVisibleWidgets(this.config).length > 1
  }

  get hasPanel(): boolean {
    return !this.isGroup && !isOffPanel(this.config)
  }

  setOpened(isOpen: boolean): void {
    this.isOpen = isOpen
    this.domNode.classList.toggle('selected', isOpen)
    if (this.domNode.ariaHasPopup) this.domNode.ariaExpanded = String(isOpen)
    else this.domNode.ariaPressed = String(isOpen)
  }

  /** Marks the icon as one that opens a window with further icons. */
  markAsPopupButton(): this {
    this.domNode.ariaHasPopup = 'dialog'
    this.domNode.ariaPressed = null
    this.setOpened(false)
    return this
  }

  /** The element with the icon's color, and its position among the open panels. */
  getConfigForPanel(): PanelElement {
    const { config, panelIndex: index } = this
    const position: TilePosition = { ...panelLayout, index, relativeTo: 'map' }
    return { ...config, backgroundColor: this.color, panel: { ...config.panel, position } }
  }
}
