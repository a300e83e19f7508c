import { pauseTools } from 'corvane/map/takeClicks'
import type { LiveAppConfig, Position } from 'kesto/AppConfig'
import BaseWidgetPanel, { type PanelOptions } from 'kesto/BaseWidgetPanel'
import { layOut } from 'kesto/placing'
import nameButton from 'kesto/utils/nameButton'
import type { ControlParts } from 'toolkit/Control'
import topic from 'toolkit/topic'
import MapMover from '../../MapMover'
import besideMap from './besideMap'

export type Edge = 'left' | 'right' | 'top' | 'bottom'

/** Stands at an edge of the page, slides out of view by its bar, and has the map make room for it. */
export default abstract class DockedPanel extends BaseWidgetPanel {
  protected barNode = this.attached('barNode')
  private mapMover = new MapMover(this.map?.root)

  constructor(options: PanelOptions, parts: ControlParts) {
    super(options, parts)
    this.domNode.ariaLabel = this.label ?? ''
    this.listen(this.barNode, 'click', () => this._onBarClick())
    // Another layout, such as a phone's, has put the map back to its own place.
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

  /** Tells the map where its edge is. */
  protected abstract makeRoom(): void

  override onClose(): void {
    super.onClose()
    this.makeRoom()
  }

  override setPosition(position: Position): void {
    super.setPosition(besideMap(position))
  }

  /** There is no title bar that would. */
  protected override get tellsNames(): boolean {
    return true
  }

  /** Puts the panel on the page; what has slid out of it can't be reached with the keyboard. */
  protected dock(position: Position): void {
    layOut(this, this.layout, { ...this.position, ...position })
    const isOut = this.windowState === 'minimized'
    this.barNode.classList.toggle('min', isOut)
    this.barNode.classList.toggle('max', !isOut)
    this.barNode.ariaExpanded = String(!isOut)
    nameButton(this.barNode, isOut ? 'unfold' : 'fold')
    for (const part of this.domNode.children) if (part !== this.barNode) (part as HTMLElement).inert = isOut
    // On a phone it covers the map: who draws there has to put it aside.
    this.letToolsRest(this.domNode, isOut && !appInfo.isRunInMobile)
  }

  /** A tool that can't be seen leaves the map's clicks to others. */
  protected letToolsRest(part: HTMLElement, isHidden: boolean): void {
    if (this.map) pauseTools(this.map, part, isHidden)
  }

  protected moveMap(edge: Edge, size: number): void {
    this.mapMover.move({ [edge]: size })
  }

  override destroy(): void {
    this.mapMover.finish()
    super.destroy()
  }
}
