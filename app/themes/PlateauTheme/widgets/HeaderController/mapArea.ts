import type { Position } from 'kesto/AppConfig'
import type { WindowState } from 'kesto/BaseWidget'

/** The width of the strip beside the map in which panels stand. */
const panelWidth = 360

/** The height of a panel's title bar at the bottom of a phone's page. */
const barHeight = 36

/** Also of a small window on a large screen. */
export function isNarrowPage(): boolean {
  return window.innerWidth <= 760
}

/** The edge of the map that makes room for an open panel, on a large screen. */
export function areaBeside(panel: WindowState | undefined): Position {
  return { right: panel === 'minimized' ? '0px' : `${panelWidth}px` }
}

/** The same on a phone, where panels stand below the map; a table at the bottom takes its height, too. */
export function areaAbove(
  panel: { windowState?: WindowState; top: number },
  tableHeight: number,
  hasTouch: boolean,
): Position {
  if (panel.windowState === 'normal') return { bottom: Math.max(tableHeight, panel.top) }
  if (tableHeight > barHeight) return { bottom: tableHeight }
  return { bottom: hasTouch ? `${barHeight}px` : '0px' }
}
