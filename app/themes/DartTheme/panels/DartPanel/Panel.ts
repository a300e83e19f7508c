import { areClicksTaken } from 'corvane/map/takeClicks'
import type { Position } from 'kesto/AppConfig'
import type { PanelOptions } from 'kesto/BaseWidgetPanel'
import type { Box, Size } from 'kesto/MovablePanel'
import FloatingPanel from 'themes/shared/panels/floating/FloatingPanel'
import './css/style.css'

/** The minimum height at which a panel is still readable, in pixels. */
const leastHeight = 200
/** The minimum width for names and fields, in pixels. */
const leastWidth = 240
/** The size of the icon that a panel folds to, and the space around it, in pixels. */
const [icon, gap] = [60, 10]

/** A dark window over the map. */
export default class DartPanel extends FloatingPanel {
  /** The panel's position among the icons of folded panels on a phone. */
  private slot = 0
  /** Whether the user has folded the panel to use its tool on the map. */
  private isInUse = false

  constructor(options: PanelOptions) {
    super(options, { baseClass: 'dart-panel', size: { w: 320, h: 450 }, foldedSize: icon })
    this.on('opening', () => this.foldOthers())
    this.on('close', () => this.takeMap(this.othersThat(false).length > 0))
  }

  override onNormalize(): void {
    super.onNormalize()
    this.foldOthers()
  }

  private othersThat(areFolded: boolean): DartPanel[] {
    return this.panelManager.panels
      .filter((panel) => panel instanceof DartPanel)
      .filter((panel) => panel !== this && panel.state !== 'closed')
      .filter(({ windowState }) => (windowState === 'minimized') === areFolded)
  }

  /** On a phone, only one panel can be open. The others are folded to icons, side by side. */
  private foldOthers(): void {
    if (!appInfo.isRunInMobile) return
    this.takeMap(true)
    for (const panel of this.othersThat(false)) {
      panel.setWindowState('minimized')
      panel.isAside = true
      panel.onMinimize()
    }
  }

  /** Suspends the tools of folded panels while another panel is open, even if they were folded to use their tools. */
  private takeMap(isTaken: boolean): void {
    for (const panel of this.othersThat(true)) {
      panel.isAside = isTaken || !panel.isInUse
      panel.resize()
    }
  }

  override onMinimize(): void {
    this.isInUse = !this.isAside
    if (this.isInUse) {
      // If this panel's tool receives the map's clicks, the previous tool stays suspended. Otherwise, it continues.
      if (this.map && areClicksTaken(this.map))
        for (const panel of this.othersThat(true)) panel.isInUse = false
      this.takeMap(false)
    }
    const taken = this.othersThat(true).map(({ slot }) => slot)
    this.slot = taken.findIndex((_, slot) => !taken.includes(slot))
    if (this.slot < 0) this.slot = taken.length
    super.onMinimize()
  }

  protected override get foldedCorner(): { l: number; t: number } {
    if (!appInfo.isRunInMobile) return super.foldedCorner
    return { l: gap + this.slot * (icon + gap), t: this.room.h - icon - gap }
  }

  /** The dock at the bottom stays accessible. */
  protected override get room(): Box {
    const whole = super.room
    const dock = document.querySelector<HTMLElement>('.dart-controller')
    return { ...whole, h: whole.h - (dock?.offsetHeight ?? 0) }
  }

  /** Leaves a strip of the map visible above the dock. On a low page, the strip is beside the panel, or missing. */
  protected placeOnPhone({ w, h }: Size): Position {
    const { h: whole } = super.room
    const height = whole - 220
    if (height >= leastHeight) return { left: 0, top: 0, width: w, height: Math.min(h, height) }
    const left = w > whole && w / 2 >= leastWidth ? w / 2 : 0
    return { left, top: 0, width: w - left, height: h }
  }
}
