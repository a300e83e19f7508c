import type { Position } from 'kesto/AppConfig'
import type { PanelOptions } from 'kesto/BaseWidgetPanel'
import type { Box, Size } from 'kesto/MovablePanel'
import FloatingPanel from 'themes/shared/panels/floating/FloatingPanel'
import './css/style.css'

/** Pixels in which something can still be read below the title. */
const leastHeight = 200
/** And in which names and fields still find room. */
const leastWidth = 240

/** A dark window over the map. */
export default class DartPanel extends FloatingPanel {
  constructor(options: PanelOptions) {
    super(options, { baseClass: 'dart-panel', size: { w: 320, h: 450 }, foldedSize: 60 })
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
