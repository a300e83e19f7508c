import type { ConfigElement, LiveAppConfig, Position, WidgetElement } from 'kesto/AppConfig'
import type BaseWidgetPanel from 'kesto/BaseWidgetPanel'
import type { Box } from 'themes/shared/header/HeaderTexts'
import PoolHeader, { type IconNode } from 'themes/shared/header/PoolHeader'
import MapMover from 'themes/shared/MapMover'
import { isOffPanel } from 'themes/shared/PoolOpener'
import { after } from 'toolkit/aspect'
import { controlOf } from 'toolkit/Control'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import { getAreaAbove, getAreaBeside, isNarrowPage } from './mapArea'
import PopupTileNodes from './PopupTileNodes'
import './css/style.css'

const cellWidth = 45

/** The header with an icon strip of fixed width. The map makes room for the panels that its icons open. */
export default class Widget extends PoolHeader {
  static override baseClass = 'kesto-widget-header-controller plateau'

  aboutNode: HTMLButtonElement & { visible?: boolean } = make('button', 'kesto-link about', {
    type: 'button',
  })
  private watchedPanels = new WeakSet<object>()
  /** The panel that the map last made room for. */
  private lastPanel?: BaseWidgetPanel
  private mapMover = new MapMover(this.map?.root)

  override postCreate(): void {
    super.postCreate()
    this.titleNode.title = stripHTML(this.appConfig.title)
    this.aboutNode.textContent = this.nls.about
    this.aboutNode.visible = !!this.appConfig.about
    this.aboutNode.hidden = !this.aboutNode.visible
    this.dynamicLinksNode.after(this.aboutNode)
    this.listen(this.aboutNode, 'click', () => this.toggleAbout())
    this.own(this.opener.on('change', () => this.queueMapUpdate()))
    this.own(this.opener.on('open', () => this.onElementOpen()))
    this.own(this.opener.on('close', () => this.onElementClose()))
    // On a phone, the room above a panel also depends on the page's height, which doesn't resize the header.
    this.listen(window, 'resize', () => this.updateMapArea())
  }

  override _onAttributeChange(appConfig: LiveAppConfig, changes: Partial<LiveAppConfig>): void {
    super._onAttributeChange(appConfig, changes)
    if ('title' in changes) this.titleNode.title = stripHTML(changes.title)
  }

  override resize(): void {
    super.resize()
    if (this.started) this.updateMapArea()
  }

  // The strip

  override _calcContainerAndEmptyWidth(box: Box) {
    this.iconWidth = cellWidth
    this._getTitleContainerWidth(box)
    return { containerWidth: getStripWidth(), emptyWidth: 5 }
  }

  /** Hides texts until the icon strip fits, and returns the width that they leave. */
  _getTitleContainerWidth(box: Box): number {
    return super._calcContainerAndEmptyWidth(box, getStripWidth()).containerWidth
  }

  /** Rebuilds the icons. An open menu stays open. */
  override _createIconNodes(box: Box): void {
    const expandedId = this.expandedIcon?.config.id
    super._createIconNodes(box)
    const icon = expandedId && this._getIconNodeById(expandedId)
    if (icon) this._openDropMenu(icon)
  }

  private get expandedIcon(): IconNode | undefined {
    return this.icons.find((icon) => icon.ariaExpanded === 'true')
  }

  protected override getMoreConfig(): ConfigElement {
    return { label: 'more' } as ConfigElement
  }

  override _createIconNode(config: ConfigElement): IconNode {
    const icon = super._createIconNode(config)
    delete icon.dataset['widgetName']
    const symbol = make('span', 'widget-symbol-div')
    symbol.append(icon.querySelector('img')!)
    icon.prepend(symbol, make('span', 'widget-open-symbol corvaneCTHidden'))
    return icon
  }

  protected override staysSelected(element: ConfigElement): boolean {
    return isOffPanel(element)
  }

  /** If the widget beside a selected icon closes by itself, the icon stays selected, but loses its notch. */
  protected override showSelection(): void {
    super.showSelection()
    const isClosed = this.widgetManager.getWidgetById(this.openedId)?.state === 'closed'
    for (const icon of this.icons) {
      const isOpen = icon.classList.contains('kesto-state-selected') && !isClosed
      icon.querySelector('.widget-open-symbol')?.classList.toggle('corvaneCTHidden', !isOpen)
    }
    this.aboutNode.ariaPressed = String(this.openedId === this.aboutElement?.id)
  }

  override _openDropMenu(icon: IconNode): void {
    super._openDropMenu(icon)
    this.dropMenuNode?.classList.remove('kesto-main-background')
  }

  protected override createMorePane(items: ConfigElement[]): PopupTileNodes {
    return new PopupTileNodes({ items, numWidget: this.shownElements, label: this.getMoreConfig().label })
  }

  // About

  /** The About page isn't in the pool, but opens like a widget that is. */
  private get aboutElement(): WidgetElement | undefined {
    const { about: uri, widgetPool } = this.appConfig
    if (!uri) return undefined
    const label = this.nls.about
    return { id: `${uri}_1`, uri, label, gid: 'widgetPool', visible: true, panel: widgetPool.panel }
  }

  private toggleAbout(): void {
    const { id } = this.aboutElement!
    if (this.openedId === id) void this.opener.close(id)
    else this.setOpenedIds([id])
  }

  protected override findElement(id?: string): ConfigElement | undefined {
    const about = this.aboutElement
    return about && id === about.id ? about : super.findElement(id)
  }

  override _createPopupLinkNode(): HTMLDialogElement {
    const panel = super._createPopupLinkNode()
    // Long titles are shown in full here.
    panel.querySelector('.title')!.classList.remove('kesto-ellipsis')
    if (this.appConfig.about) this.createAction(panel, 'about', () => this.toggleAbout())
    return panel
  }

  // The map's area

  private onElementOpen(): void {
    this.showSelection()
    this.watchPanel()
    this.updateMapArea()
  }

  private onElementClose(): void {
    this.showSelection()
    this.queueMapUpdate()
  }

  /** Follows the state of the open panel, which gives back its room when it is folded to its title bar. */
  private watchPanel(): void {
    const panel = this.openPanel
    if (panel) this.lastPanel = panel
    if (!panel || this.watchedPanels.has(panel)) return
    this.watchedPanels.add(panel)
    this.own(after(panel, 'setWindowState', () => this.updateMapArea()))
  }

  private get openPanel() {
    return this.panelManager.getPanelById(`${this.openedId}_panel`)
  }

  /** Waits in case another element replaces the one that closed. Then the map doesn't move. */
  private queueMapUpdate(): void {
    queueMicrotask(() => this.updateMapArea())
  }

  private updateMapArea(): void {
    if (this.destroyed) return
    const element = this.findElement(this.openedId)
    if (element && !isOffPanel(element)) this._setMapCanvasArea()
    // A panel keeps its room until it has faded out.
    else if ((this.lastPanel?.state ?? 'closed') === 'closed') this._setMapCanvasAreaToDefault()
  }

  _setMapCanvasArea(): void {
    const windowState = this.openPanel?.windowState ?? 'normal'
    const { right, bottom } = this.getDefaultArea()
    if (appInfo.isRunInMobile) {
      const { top } = this.panelManager.getPositionOnMobile({ windowState, titleHeight: 35 })
      const panel = { windowState, top: Number(top) || 0 }
      const hasTouch = 'ontouchstart' in window || isNarrowPage()
      this.mapMover.move({ right, ...getAreaAbove(panel, getTableHeight(), hasTouch) })
    } else {
      this.mapMover.move({ bottom, ...getAreaBeside(windowState) })
      this._resizeAttributeTableinRTL()
    }
  }

  _setMapCanvasAreaToDefault(): void {
    this.mapMover.move(this.getDefaultArea())
  }

  override destroy(): void {
    // The About page isn't in the pool, so nothing else destroys its panel.
    const about = this.aboutElement
    if (about) this.panelManager.destroyPanel(`${about.id}_panel`)
    this._setMapCanvasAreaToDefault()
    this.mapMover.finish()
    super.destroy()
  }

  /** The map's edges while no panel is open. */
  private getDefaultArea(): Position {
    const { right = '0px', bottom = '0px' } = this.appConfig.map.position ?? {}
    return { right, bottom: getTableHeight() || bottom }
  }

  /** Adjusts the attribute table to the map's new width. */
  _resizeAttributeTableinRTL(): void {
    const table = findAttributeTable()
    if (!table) return
    table.style[isRTL ? 'right' : 'left'] = '0px'
    const tabs = table.querySelector('.kesto-tab, .kesto-tab3')
    if (tabs) controlOf(tabs)?.resize()
  }
}

function findAttributeTable(): HTMLElement | null {
  return document.querySelector<HTMLElement>('.kesto-widget-attributetable')
}

function getTableHeight(): number {
  return findAttributeTable()?.clientHeight ?? 0
}

/** Eight icons, or two on a narrow page. */
function getStripWidth(): number {
  return cellWidth * (isNarrowPage() ? 2 : 8)
}
