import type { ConfigElement, WidgetElement } from 'kesto/AppConfig'
import type BaseWidget from 'kesto/BaseWidget'
import type BaseWidgetPanel from 'kesto/BaseWidgetPanel'
import type PanelManager from 'kesto/PanelManager'
import room from 'kesto/room'
import Evented from 'toolkit/Evented'

/** The controller whose pool it is. */
export interface PoolOwner extends BaseWidget {
  panelManager: PanelManager
  /** Stands a widget that wants no panel in its place; asked again whenever the widget has another size. */
  placeBesideIcon(widget: BaseWidget): void
}

/**
 * Opens elements of the pool, side by side or one at a time. `openedIds` names what the user asked for, from the
 * click on and in that order; whatever arrives when it isn't wanted any more is dropped.
 */
export default class PoolOpener extends Evented<{
  /** Another element is open, or one less. */
  change: undefined
  /** An element stands on the page. */
  open: ConfigElement
  /** An element comes back by itself, as after something else had its place for a while. */
  back: ConfigElement
  /** An element closed, whoever closed it. */
  close: ConfigElement
}> {
  openedIds: string[] = []
  /** Those of them that are there. */
  private shown = new Set<string>()
  private closing: Promise<unknown> = Promise.resolve()
  private followed = new WeakSet<object>()
  private isOneAtATime = false

  /** `staysChosen` are elements that remain the open one when they close by themselves. */
  constructor(
    private owner: PoolOwner,
    private staysChosen: (element: ConfigElement) => boolean = () => false,
  ) {
    super()
  }

  /** What was asked for last. */
  get openedId(): string {
    return this.openedIds.at(-1) ?? ''
  }

  isWanted(id: string): boolean {
    return this.openedIds.includes(id)
  }

  /** Asked for, but not on the page yet. */
  isOnItsWay(id: string): boolean {
    return this.isWanted(id) && !this.shown.has(id)
  }

  /** Closes what is open, then opens another, unless the user has changed their mind by then. */
  openInstead(element: ConfigElement): void {
    this.isOneAtATime = true
    for (const id of this.openedIds) this.waitFor(this.close(id))
    this.choose(element.id)
    void this.closing.then(() => {
      if (this.isWanted(element.id) && !this.owner.destroyed) void this.open(element)
    })
  }

  /** What fails while it closes is no reason to open nothing any more. */
  private waitFor(closed: Promise<void>): void {
    this.closing = Promise.all([this.closing, closed]).catch((error) => console.error(error))
  }

  async open(element: ConfigElement): Promise<void> {
    this.choose(element.id)
    try {
      if (isOffPanel(element)) await this.showBesideIcon(element)
      else await this.showInPanel(element)
    } catch (error) {
      // The managers have told the user.
      console.error(error)
      this.forget(element.id)
    }
    if (!this.owner.destroyed) this.emit('open', element)
  }

  /** Resolves once the element is closed, whatever it stands in. */
  close(id: string): Promise<void> {
    const { panelManager, widgetManager } = this.owner
    this.shown.delete(id)
    this.forget(id)
    const panel = panelManager.getPanelById(`${id}_panel`)
    if (panel) return panelManager.closePanel(panel)
    widgetManager.closeWidget(id)
    return Promise.resolve()
  }

  private choose(id: string): void {
    if (!this.isWanted(id)) this.openedIds.push(id)
    this.emit('change', undefined)
  }

  forget(id: string): void {
    this.openedIds = this.openedIds.filter((other) => other !== id)
    this.emit('change', undefined)
  }

  private async showInPanel(element: ConfigElement): Promise<void> {
    const { panelManager } = this.owner
    const panel = await panelManager.showPanel(element)
    if (this.owner.destroyed) return
    if (this.isWanted(element.id)) this.follow(panel, element)
    else panelManager.destroyPanel(panel)
  }

  private async showBesideIcon(element: WidgetElement): Promise<void> {
    const { widgetManager } = this.owner
    const widget = await widgetManager.loadWidget(element)
    if (this.owner.destroyed || !this.isWanted(element.id)) return
    this.owner.placeBesideIcon(widget)
    widgetManager.openWidget(widget)
    // Only an open widget has a size to place it by.
    this.owner.placeBesideIcon(widget)
    if (!this.followed.has(widget)) widget.own(room.standFree(widget.domNode))
    this.follow(widget, element)
  }

  /** Hears of every closing; once for each panel or widget. */
  private follow(shown: BaseWidgetPanel | BaseWidget, element: ConfigElement): void {
    this.shown.add(element.id)
    if (this.followed.has(shown)) return
    this.followed.add(shown)
    this.owner.own(shown.on('closing', () => this.onClosing(element)))
    this.owner.own(shown.on('close', () => this.onClose(element)))
    this.owner.own(shown.on('opening', () => this.onOpening(element)))
  }

  /** One that comes back by itself takes the place of what is open, too, where there is one. */
  private onOpening(element: ConfigElement): void {
    if (this.isWanted(element.id)) return
    const others = this.isOneAtATime ? [...this.openedIds] : []
    this.shown.add(element.id)
    this.choose(element.id)
    for (const id of others) void this.close(id)
    this.emit('back', element)
  }

  /** What fades away isn't open any more, but has its place until it is gone. */
  private onClosing({ id }: ConfigElement): void {
    if (this.shown.has(id)) this.waitFor(this.close(id))
  }

  /** An element that is on its way again stays chosen when its earlier closing ends. */
  private onClose(element: ConfigElement): void {
    if (this.shown.has(element.id) && !this.staysChosen(element)) {
      this.shown.delete(element.id)
      this.forget(element.id)
    }
    this.emit('close', element)
  }
}

/** Without those that the builder has hidden. */
export function shownWidgets({ widgets = [] }: ConfigElement): WidgetElement[] {
  return widgets.filter(({ visible }) => visible !== false)
}

/** A group whose widgets are all hidden would open an empty panel. */
export function hasContent(element: ConfigElement): boolean {
  return !element.widgets || shownWidgets(element).length > 0
}

export function isOffPanel(element: ConfigElement): element is WidgetElement {
  return !element.widgets && element.inPanel === false
}
