import type { ConfigElement, Position } from 'kesto/AppConfig'
import type { PanelOptions } from 'kesto/BaseWidgetPanel'
import type { Box, Size } from 'kesto/MovablePanel'
import { phonePosition } from 'kesto/PanelManager'
import FloatingPanel from 'themes/shared/panels/floating/FloatingPanel'
import './css/style.css'

/** A position in the rows of panels. The panel calculates its coordinates from the index. */
export interface TilePosition extends Position {
  index?: number
  margin?: number
}

/** The widget or group that an icon of the anchor bar opens. */
export type PanelElement = ConfigElement & { backgroundColor?: string }

/** The heights of the header and the anchor bar with the space around them, in pixels. On phones, there is no space. */
const [headerHeight, barHeight, phoneBarHeight] = [69, 84, 60]

/** A panel in the color of its icon. It folds to a small circle. */
export default class Panel extends FloatingPanel {
  constructor(options: PanelOptions) {
    super(options, {
      baseClass: 'kesto-launchpad-panel',
      size: { w: 350, h: 480 },
      foldedSize: 40,
    })
    const { backgroundColor } = options.config as PanelElement
    this.domNode.style.setProperty('--panel-colour', backgroundColor || '#FFFFFF')
  }

  /** The header and the anchor bar stay accessible. */
  protected override get availableArea(): Box {
    const fullArea = super.availableArea
    if (appInfo.isRunInMobile) return { ...fullArea, h: fullArea.h - phoneBarHeight }
    return { ...fullArea, t: headerHeight, h: fullArea.h - headerHeight - barHeight }
  }

  override setPosition(position: TilePosition): void {
    super.setPosition(
      position.index === undefined
        ? position
        : { ...position, ...getTilePosition(position, super.availableArea.w) },
    )
  }

  override resize(...args: Parameters<FloatingPanel['resize']>): void {
    this.maxNode.hidden = !appInfo.isRunInMobile
    super.resize(...args)
  }

  /** On a phone, all panels have the same position, so their icons are side by side. */
  protected override get foldedCorner(): { l: number; t: number } {
    const { index = 0 } = this.position as TilePosition
    return appInfo.isRunInMobile ? { l: 10 + 50 * index, t: this.availableArea.h / 2 } : super.foldedCorner
  }

  protected override getPhonePosition({ w, h }: Size): Position {
    const { left, top, right, width, height } = phonePosition(this.windowState, 0, w, h + phoneBarHeight)
    return { left, top, right, bottom: phoneBarHeight, width, height }
  }
}

/** Arranges panels in rows from the top leading corner. Each further row is slightly higher and further in. */
export function getTilePosition(
  { index = 0, margin = 0, top, width }: TilePosition,
  mapWidth: number,
): Position {
  const step = Number(width) + margin
  const perRow = Math.max(1, Math.floor(mapWidth / step))
  const row = Math.floor(index / perRow)
  return { left: (row + 1) * margin + (index % perRow) * step, top: Number(top) - margin * row }
}
