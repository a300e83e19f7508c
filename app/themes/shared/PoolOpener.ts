import type { ConfigElement, WidgetElement } from 'kesto/AppConfig'
import type BaseWidget from 'kesto/BaseWidget'
import type BaseWidgetPanel from 'kesto/BaseWidgetPanel'
import overlays from 'kesto/overlays'
import type PanelManager from 'kesto/PanelManager'
import Evented from 'toolkit/Evented'

/** The controller that shows the pool. */
export interface PoolOwner extends BaseWidget {
  panelManager: PanelManager
  /** Positions a widget without a panel. Called again whenever the widget's size has changed. */
  positionOffPanelWidget(widget: BaseWidget): void
  /** The earlier name of `positionOffPanelWidget`, which copies of our themes may still use. */
  placeBesideIcon?(widget: BaseWidget): void
}

/**
 * Opens elements of the pool, one at a time or several. `openedIds` lists them in the order in which they were opened,
 * including those that are still loading. An element that is closed before it has loaded doesn't appear.
 */
export default class PoolOpener extends Evented<{
  /** `openedIds` has changed. */
  change: undefined
  /** An element has opened, or couldn't be opened. */
  open: ConfigElement
  /** An element has reopened by itself, for example after something else had taken its place for a while. */
  reopen: ConfigElement
  /** An element has closed, for whatever reason. */
  close: ConfigElement
}> {
  openedIds: string[] = []
  /** Those of `openedIds` that are on the page. */
  private shownIds = new Set<string>()
  private closing: Promise<unknown> = Promise.resolve()
  private watched = new WeakSet<object>()
  private isOneAtATime = false

  /** `staysSelected` tells which elements stay selected when they close by themselves. */
  constructor(
    private owner: PoolOwner,
    private staysSelected: (element: ConfigElement) => boolean = () => false,
  ) {
    super()
  }

  /** The element that was opened last. */
  get openedId(): string {
    return this.openedIds.at(-1) ?? ''
  }

  isOpened(id: string): boolean {
    return this.openedIds.includes(id)
  }

  /** Whether an element was opened, but isn't on the page yet. */
  isLoading(id: string): boolean {
    return this.isOpened(id) && !this.shownIds.has(id)
  }

  /** Closes what is open, then opens another, unless the user has changed their mind by then. */
  switchTo(element: ConfigElement): void {
    this.isOneAtATime = true
    for (const id of this.openedIds) this.waitFor(this.close(id))
    this.addOpened(element.id)
    void this.closing.then(() => {
      if (this.isOpened(element.id) && !this.owner.destroyed) void this.open(element)
    })
  }

  /** The earlier name of `switchTo`, which copies of our themes may still use. */
  openInstead(element: ConfigElement): void {
    this.switchTo(element)
  }

  /** An error while one element closes must not keep the next one from opening. */
  private waitFor(closed: Promise<void>): void {
    this.closing = Promise.all([this.closing, closed]).catch((error) => console.error(error))
  }

  async open(element: ConfigElement): Promise<void> {
    this.addOpened(element.id)
    try {
      if (isOffPanel(element)) await this.showWithoutPanel(element)
      else await this.showInPanel(element)
    } catch (error) {
      // The managers have already shown the error.
      console.error(error)
      this.removeOpened(element.id)
    }
    if (!this.owner.destroyed) this.emit('open', element)
  }

  /** Resolves once the element is closed, with or without a panel. */
  close(id: string): Promise<void> {
    const { panelManager, widgetManager } = this.owner
    this.shownIds.delete(id)
    this.removeOpened(id)
    const panel = panelManager.getPanelById(`${id}_panel`)
    if (panel) return panelManager.closePanel(panel)
    widgetManager.closeWidget(id)
    return Promise.resolve()
  }

  private addOpened(id: string): void {
    if (!this.isOpened(id)) this.openedIds.push(id)
    this.emit('change', undefined)
  }

  removeOpened(id: string): void {
    this.openedIds = this.openedIds.filter((other) => other !== id)
    this.emit('change', undefined)
  }

  private async showInPanel(element: ConfigElement): Promise<void> {
    const { panelManager } = this.owner
    const panel = await panelManager.showPanel(element)
    if (this.owner.destroyed) return
    if (this.isOpened(element.id)) this.watch(panel, element)
    else panelManager.destroyPanel(panel)
  }

  private async showWithoutPanel(element: WidgetElement): Promise<void> {
    const { widgetManager } = this.owner
    const widget = await widgetManager.loadWidget(element)
    if (this.owner.destroyed || !this.isOpened(element.id)) return
    this.positionWidget(widget)
    widgetManager.openWidget(widget)
    // Only an open widget has a size, so position it again.
    this.positionWidget(widget)
    if (!this.watched.has(widget)) widget.own(overlays.registerMovable(widget.domNode))
    this.watch(widget, element)
  }

  private positionWidget(widget: BaseWidget): void {
    const { owner } = this
    if (owner.positionOffPanelWidget) owner.positionOffPanelWidget(widget)
    else owner.placeBesideIcon?.(widget)
  }

  /** Listens for events of a panel or widget, but only once for each. */
  private watch(target: BaseWidgetPanel | BaseWidget, element: ConfigElement): void {
    this.shownIds.add(element.id)
    if (this.watched.has(target)) return
    this.watched.add(target)
    this.owner.own(target.on('closing', () => this.onClosing(element)))
    this.owner.own(target.on('close', () => this.onClose(element)))
    this.owner.own(target.on('opening', () => this.onOpening(element)))
  }

  /** An element that reopens by itself replaces the open one, if only one can be open at a time. */
  private onOpening(element: ConfigElement): void {
    if (this.isOpened(element.id)) return
    const others = this.isOneAtATime ? [...this.openedIds] : []
    this.shownIds.add(element.id)
    this.addOpened(element.id)
    for (const id of others) void this.close(id)
    this.emit('reopen', element)
  }

  /** An element that fades out no longer counts as open, but the next one waits until it is gone. */
  private onClosing({ id }: ConfigElement): void {
    if (this.shownIds.has(id)) this.waitFor(this.close(id))
  }

  /** An element that is already loading again stays selected when its earlier closing ends. */
  private onClose(element: ConfigElement): void {
    if (this.shownIds.has(element.id) && !this.staysSelected(element)) {
      this.shownIds.delete(element.id)
      this.removeOpened(element.id)
    }
    this.emit('close', element)
  }
}

/** A group's widgets without those that are hidden in the builder. */
export function getVisibleWidgets({ widgets = [] }: ConfigElement): WidgetElement[] {
  return widgets.filter(({ visible }) => visible !== false)
}

/** A group whose widgets are all hidden would open an empty panel. */
export function hasContent(element: ConfigElement): boolean {
  return !element.widgets || getVisibleWidgets(element).length > 0
}

export function isOffPanel(element: ConfigElement): element is WidgetElement {
  return !element.widgets && element.inPanel === false
}
