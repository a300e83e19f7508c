import { areClicksTaken } from 'corvane/map/takeClicks'
import type { Position } from 'kesto/AppConfig'
import type { PanelOptions } from 'kesto/BaseWidgetPanel'
import type { Box, Size } from 'kesto/MovablePanel'
import FloatingPanel from 'themes/shared/panels/floating/FloatingPanel'
import './css/style.css'

/** The minimum height at which a panel is still readable, in pixels. */
const minHeight = 200
/** The minimum width for names and fields, in pixels. */
const minWidth = 240
/** The size of the icon that a panel folds to, and the space around it, in pixels. */
const [iconSize, gap] = [60, 10]

/** A dark window over the map. */
export default class DartPanel extends FloatingPanel {
  /** The panel's position among the icons of folded panels on a phone. */
  private slot = 0
  /** Whether the user has folded the panel to use its tool on the map. */
  private isInUse = false

  constructor(options: PanelOptions) {
    super(options, { baseClass: 'dart-panel', size: { w: 320, h: 450 }, foldedSize: iconSize })
    this.on('opening', () => this.foldOthers())
    this.on('close', () => this.updateFoldedTools(this.findOtherPanels(false).length > 0))
  }

  override onNormalize(): void {
    super.onNormalize()
    this.foldOthers()
  }

  private findOtherPanels(areFolded: boolean): DartPanel[] {
    return this.panelManager.panels
      .filter((panel) => panel instanceof DartPanel)
      .filter((panel) => panel !== this && panel.state !== 'closed')
      .filter(({ windowState }) => (windowState === 'minimized') === areFolded)
  }

  /** On a phone, only one panel can be open. The others are folded to icons, side by side. */
  private foldOthers(): void {
    if (!appInfo.isRunInMobile) return
    this.updateFoldedTools(true)
    for (const panel of this.findOtherPanels(false)) {
      panel.setWindowState('minimized')
      panel.isSuspended = true
      panel.onMinimize()
    }
  }

  /** Suspends the tools of folded panels while another panel is open, even if they were folded to use their tools. */
  private updateFoldedTools(isPanelOpen: boolean): void {
    for (const panel of this.findOtherPanels(true)) {
      panel.isSuspended = isPanelOpen || !panel.isInUse
      panel.resize()
    }
  }

  override onMinimize(): void {
    this.isInUse = !this.isSuspended
    if (this.isInUse) {
      // If this panel's tool receives the map's clicks, the previous tool stays suspended. Otherwise, it continues.
      if (this.map && areClicksTaken(this.map))
        for (const panel of this.findOtherPanels(true)) panel.isInUse = false
      this.updateFoldedTools(false)
    }
    const takenSlots = this.findOtherPanels(true).map(({ slot }) => slot)
    this.slot = takenSlots.findIndex((_, slot) => !takenSlots.includes(slot))
    if (this.slot < 0) this.slot = takenSlots.length
    super.onMinimize()
  }

  protected override get foldedCorner(): { l: number; t: number } {
    if (!appInfo.isRunInMobile) return super.foldedCorner
    return { l: gap + this.slot * (iconSize + gap), t: this.availableArea.h - iconSize - gap }
  }

  /** The dock at the bottom stays accessible. */
  protected override get availableArea(): Box {
    const fullArea = super.availableArea
    const dock = document.querySelector<HTMLElement>('.dart-controller')
    return { ...fullArea, h: fullArea.h - (dock?.offsetHeight ?? 0) }
  }

  /** Leaves a strip of the map visible above the dock. On a short page, it is beside the panel, or missing. */
  protected getPhonePosition({ w, h }: Size): Position {
    const { h: mapHeight } = super.availableArea
    const height = mapHeight - 220
    if (height >= minHeight) return { left: 0, top: 0, width: w, height: Math.min(h, height) }
    const left = w > mapHeight && w / 2 >= minWidth ? w / 2 : 0
    return { left, top: 0, width: w - left, height: h }
  }
}
