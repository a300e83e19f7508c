import { areClicksTaken } from 'corvane/map/takeClicks'
import type { Position } from 'kesto/AppConfig'
import type { PanelOptions } from 'kesto/BaseWidgetPanel'
import type { Box, Size } from 'kesto/MovablePanel'
import FloatingPanel from 'themes/shared/panels/floating/FloatingPanel'
import './css/style.css'

/** Pixels in which something can still be read below the title. */
const leastHeight = 200
/** And in which names and fields still find room. */
const leastWidth = 240
/** The side of the icon that a panel folds to, and the air around it. */
const [icon, gap] = [60, 10]

/** A dark window over the map. */
export default class DartPanel extends FloatingPanel {
  /** Among the icons of folded panels on a phone. */
  private slot = 0
  /** Whether the user folded it, to use its tool on the map. */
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

  /** A phone has one place for all panels: the others wait as icons, side by side. */
  private foldOthers(): void {
    if (!appInfo.isRunInMobile) return
    this.takeMap(true)
    for (const panel of this.othersThat(false)) {
      panel.setWindowState('minimized')
      panel.isAside = true
      panel.onMinimize()
    }
  }

  /** Also one that the user folded to use its tool leaves the map to another, as long as that is open. */
  private takeMap(isTaken: boolean): void {
    for (const panel of this.othersThat(true)) {
      panel.isAside = isTaken || !panel.isInUse
      panel.resize()
    }
  }

  override onMinimize(): void {
    this.isInUse = !this.isAside
    if (this.isInUse) {
      // Its own tool goes on, if it has one; else the one before.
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

  /** The dock below stays in reach. */
  protected override get room(): Box {
    const whole = super.room
    const dock = document.querySelector<HTMLElement>('.dart-controller')
    return { ...whole, h: whole.h - (dock?.offsetHeight ?? 0) }
  }

  /** A phone shows a strip of the map between it and the dock; without room for both, beside it or not at all. */
  protected placeOnPhone({ w, h }: Size): Position {
    const { h: whole } = super.room
    const height = whole - 220
    if (height >= leastHeight) return { left: 0, top: 0, width: w, height: Math.min(h, height) }
    const left = w > whole && w / 2 >= leastWidth ? w / 2 : 0
    return { left, top: 0, width: w - left, height: h }
  }
}
