import { pauseTools } from 'corvane/map/takeClicks'
import type { LiveAppConfig, Position } from 'kesto/AppConfig'
import BaseWidgetPanel, { type PanelOptions } from 'kesto/BaseWidgetPanel'
import { movePanel } from 'kesto/positioning'
import labelPanelButton from 'kesto/utils/labelPanelButton'
import type { ControlParts } from 'toolkit/Control'
import topic from 'toolkit/topic'
import MapMover from '../../MapMover'
import toPagePosition from './toPagePosition'

export type Edge = 'left' | 'right' | 'top' | 'bottom'

/** A panel at an edge of the page. The map makes room for it, and a bar slides it out of view. */
export default abstract class DockedPanel extends BaseWidgetPanel {
  protected barNode = this.attached('barNode')
  private mapMover = new MapMover(this.map?.root)

  constructor(options: PanelOptions, parts: ControlParts) {
    super(options, parts)
    this.domNode.ariaLabel = this.label ?? ''
    this.listen(this.barNode, 'click', () => this._onBarClick())
    // A new layout, such as that for phones, has reset the map's position.
    this.own(
      topic.subscribe('appConfigChanged', (_config: LiveAppConfig, reason: string) => {
        if (reason === 'layoutChange' && this.state !== 'closed') this.makeRoom()
      }),
    )
  }

  protected get layout(): HTMLElement {
    return document.getElementById(kestoConfig.layoutId)!
  }

  abstract _onBarClick(): void

  /** Moves the map's edge to that of the panel. */
  protected abstract makeRoom(): void

  override onClose(): void {
    super.onClose()
    this.makeRoom()
  }

  override setPosition(position: Position): void {
    super.setPosition(toPagePosition(position))
  }

  /** Without a title bar, the panel has to show the name of a single widget, too. */
  protected override get showsLabels(): boolean {
    return true
  }

  /** Positions the panel. The keyboard can't reach its contents while they are out of view. */
  protected dock(position: Position): void {
    movePanel(this, this.layout, { ...this.position, ...position })
    const isMinimized = this.windowState === 'minimized'
    this.barNode.classList.toggle('min', isMinimized)
    this.barNode.classList.toggle('max', !isMinimized)
    this.barNode.ariaExpanded = String(!isMinimized)
    labelPanelButton(this.barNode, isMinimized ? 'unfold' : 'fold')
    for (const part of this.domNode.children)
      if (part !== this.barNode) (part as HTMLElement).inert = isMinimized
    // On a phone, the panel covers the map, so users fold it to draw there. Its tools have to stay active then.
    this.pauseToolsIn(this.domNode, isMinimized && !appInfo.isRunInMobile)
  }

  /** Suspends hidden tools, so that others get the map's clicks. */
  protected pauseToolsIn(part: HTMLElement, isHidden: boolean): void {
    if (this.map) pauseTools(this.map, part, isHidden)
  }

  /** The earlier name of `pauseToolsIn`, which copies of our themes may still use. */
  protected letToolsRest(part: HTMLElement, isHidden: boolean): void {
    this.pauseToolsIn(part, isHidden)
  }

  protected moveMap(edge: Edge, size: number): void {
    this.mapMover.move({ [edge]: size })
  }

  override destroy(): void {
    this.mapMover.finish()
    super.destroy()
  }
}
