import type { Position } from 'kesto/AppConfig'
import type { PanelOptions } from 'kesto/BaseWidgetPanel'
import type { Box, Size } from 'kesto/MovablePanel'
import FloatingPanel from 'themes/shared/panels/floating/FloatingPanel'
import './css/style.css'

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

  /** A phone shows a strip of the map between it and the dock, or beside it; it can also take all that the dock leaves. */
  protected placeOnPhone({ w, h }: Size): Position {
    if (this.windowState === 'maximized') return { left: 0, top: 0, width: w, height: h }
    const { h: whole } = super.room
    if (whole > w) return { left: 0, top: 0, width: w, height: Math.min(h, whole - 220) }
    return { left: w / 2, top: 0, width: w / 2, height: h }
  }
}
