import type { Position } from 'kesto/AppConfig'
import type { WindowState } from 'kesto/BaseWidget'

/** The width of the strip beside the map that panels open in. */
const panelWidth = 360

/** The height of a panel's title bar at the bottom of a phone's page. */
const barHeight = 36

/** True on phones, and in narrow windows on large screens. */
export function isNarrowPage(): boolean {
  return window.innerWidth <= 760
}

/** On a large screen, the edge of the map that makes room for an open panel. */
export function getAreaBeside(windowState: WindowState | undefined): Position {
  return { right: windowState === 'minimized' ? '0px' : `${panelWidth}px` }
}

/** On a phone, the edge of the map that makes room for a panel and an attribute table below it. */
export function getAreaAbove(
  panel: { windowState?: WindowState; top: number },
  tableHeight: number,
  hasTouch: boolean,
): Position {
  if (panel.windowState === 'normal') return { bottom: Math.max(tableHeight, panel.top) }
  if (tableHeight > barHeight) return { bottom: tableHeight }
  return { bottom: hasTouch ? `${barHeight}px` : '0px' }
}
