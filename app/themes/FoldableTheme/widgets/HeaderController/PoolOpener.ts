import type { ConfigElement, WidgetElement } from 'kesto/AppConfig'
import type BaseWidget from 'kesto/BaseWidget'
import type BaseWidgetPanel from 'kesto/BaseWidgetPanel'
import { containerOf } from 'kesto/placing'
import HeaderAccount from './HeaderAccount'

/** Around a widget that stands beside its icon, in pixels. */
const gap = 5

/** Stands in the strip for an element of the pool. */
export type IconNode = HTMLButtonElement & { config: ConfigElement }

/**
 * Opens the elements of the pool, one at a time. `openedId` names what the user asked for last, from the click
 * on; whatever arrives after another was asked for is dropped.
 */
export default abstract class PoolOpener extends HeaderAccount {
  openedId = ''
  /** The element that `openedId` names, once it is there. */
  private shownId = ''
  private closing: Promise<unknown> = Promise.resolve()
  private followed = new WeakSet<object>()

  abstract _getIconNodeById(id: string): IconNode | undefined

  /** The icon that leads to an element: its own, or its group's. */
  protected abstract getIconOf(id: string): IconNode | undefined

  /** Marks the icon of the open element, and no other. */
  protected abstract showSelection(): void

  override getOpenedIds(): string[] {
    return this.openedId ? [this.openedId] : []
  }

  override setOpenedIds(ids: string[]): void {
    const element = this.findElement(ids[0])
    if (!element) return
    // Beside its icon, one that closed by itself may still be the chosen one.
    const isGone = isOffPanel(element) && this.widgetManager.getWidgetById(element.id)?.state === 'closed'
    if (element.id === this.openedId && !isGone) return
    this.openInstead(element.id, () => this._switchNodeToOpen(element.id))
  }

  /** Also a widget of a group. */
  protected findElement(id?: string): ConfigElement | undefined {
    return this.getAllConfigs()
      .flatMap((element): ConfigElement[] => [element, ...(element.widgets ?? [])])
      .find((element) => element.id === id)
  }

  /** Closes what is open, then opens another, unless the user has changed their mind by then. */
  protected openInstead(id: string, open: () => void): void {
    const previous = this.openedId
    const closed = previous ? this._switchNodeToClose(previous) : undefined
    // What fails while it closes is no reason to open nothing any more.
    this.closing = Promise.all([this.closing, closed]).catch((error) => console.error(error))
    this.openedId = id
    this.showSelection()
    void this.closing.then(() => {
      if (this.openedId === id && !this.destroyed) open()
    })
  }

  _switchNodeToOpen(id: string): void {
    const element = this.findElement(id)
    if (element) void this._showIconContent(element)
  }

  /** Resolves once the element is closed, whatever it stands in. */
  _switchNodeToClose(id: string): Promise<void> {
    if (this.shownId === id) this.shownId = ''
    this._unSelectIcon(id)
    const panel = this.panelManager.getPanelById(`${id}_panel`)
    if (panel) return this.panelManager.closePanel(panel)
    this.widgetManager.closeWidget(id)
    return Promise.resolve()
  }

  _unSelectIcon(id: string): void {
    if (this.openedId === id) this.openedId = ''
    this.showSelection()
  }

  async _showIconContent(element: ConfigElement): Promise<void> {
    this.openedId = element.id
    this.showSelection()
    try {
      if (isOffPanel(element)) await this.showBesideIcon(element)
      else await this.showInPanel(element)
    } catch (error) {
      // The managers have told the user.
      console.error(error)
      this._unSelectIcon(element.id)
    }
  }

  private async showInPanel(element: ConfigElement): Promise<void> {
    const panel = await this.panelManager.showPanel(element)
    if (this.destroyed) return
    if (this.openedId !== element.id) {
      this.panelManager.destroyPanel(panel)
      return
    }
    this.follow(panel, element)
  }

  private async showBesideIcon(element: WidgetElement): Promise<void> {
    const widget = await this.widgetManager.loadWidget(element)
    if (this.destroyed || this.openedId !== element.id) return
    const icon = this.getIconOf(element.id)
    this._setOffPanelWidgetPosition(icon, widget)
    this.widgetManager.openWidget(widget)
    // Only an open widget has a size to place it by.
    this._setOffPanelWidgetPosition(icon, widget)
    this.follow(widget, element)
  }

  /** Hears of every closing, whoever closes; once for each panel or widget. */
  private follow(shown: BaseWidgetPanel | BaseWidget, element: ConfigElement): void {
    this.shownId = element.id
    if (this.followed.has(shown)) return
    this.followed.add(shown)
    this.own(shown.on('close', () => this.onElementClose(element)))
  }

  /** An element that is on its way again stays chosen when its earlier closing ends. */
  protected onElementClose({ id }: ConfigElement): void {
    if (this.shownId !== id) return
    this.shownId = ''
    this._unSelectIcon(id)
  }

  /**
   * Below the icon, as far as the page lets it; without an icon, at the trailing edge. The side nearer to the
   * page's edge stays in line with the icon's, so that the widget has room to grow.
   */
  _setOffPanelWidgetPosition(icon: HTMLElement | undefined, widget: BaseWidget): void {
    const { relativeTo = 'map' } = widget.position
    const container = containerOf({ relativeTo }).getBoundingClientRect()
    const header = this.domNode.getBoundingClientRect()
    const trailing = isRTL ? container.left : container.right
    const { left, right } = icon?.getBoundingClientRect() ?? { left: trailing, right: trailing }
    const [before, after] = [left - container.left, container.right - right]
    const [start, end] = isRTL ? [after, before] : [before, after]
    const room = container.width - widget.domNode.offsetWidth - gap
    const within = (distance: number) => Math.max(gap, Math.min(distance, room))
    const edge = start < end ? { left: within(start) } : { right: within(end) }
    const top = Math.max(0, header.bottom - container.top) + gap
    widget.setPosition({ relativeTo, ...edge, top, zIndex: 101 })
  }
}

export function isOffPanel(element: ConfigElement): element is WidgetElement {
  return !element.widgets && element.inPanel === false
}
