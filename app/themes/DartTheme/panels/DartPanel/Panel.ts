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
    const dock = appInfo.isRunInMobile ? null : document.querySelector<HTMLElement>('.dart-controller')
    return { ...whole, h: whole.h - (dock?.offsetHeight ?? 0) }
  }

  /** A phone shows a strip of the map between it and the dock. */
  protected placeOnPhone({ w, h }: Size): Position {
    return { left: 0, top: 0, width: w, height: h - 220 }
  }
}
