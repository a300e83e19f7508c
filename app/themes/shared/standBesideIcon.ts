import type { Position } from 'kesto/AppConfig'
import type BaseWidget from 'kesto/BaseWidget'
import { containerOf } from 'kesto/placing'
import room from 'kesto/room'

/** The space around a widget beside its icon, in pixels. */
const gap = 5

/** Positions a widget beside its icon in a bar. */
export default function standBesideIcon(
  icon: HTMLElement | undefined,
  bar: HTMLElement,
  widget: BaseWidget,
): void {
  const { relativeTo = 'map' } = widget.position
  const place = besideIcon(icon, bar, widget.domNode.offsetWidth, containerOf({ relativeTo }))
  widget.domNode.classList.add('beside-icon')
  widget.setPosition({ relativeTo, ...place, zIndex: 101 })
  room.arrange()
}

/**
 * Returns a position below the icon in a bar, or above it if the bar is at the bottom, as far as the page allows.
 * Without an icon, it is at the trailing edge. The widget is aligned with the icon's side that is closer to the page's
 * edge, so that it has room to grow.
 */
export function besideIcon(
  icon: HTMLElement | undefined,
  bar: HTMLElement,
  width: number,
  containerNode: HTMLElement,
): Position {
  const container = containerNode.getBoundingClientRect()
  const trailing = isRTL ? container.left : container.right
  const { left, right } = icon?.getBoundingClientRect() ?? { left: trailing, right: trailing }
  const [before, after] = [left - container.left, container.right - right]
  const [start, end] = isRTL ? [after, before] : [before, after]
  const room = container.width - width - gap
  const within = (distance: number) => Math.max(gap, Math.min(distance, room))
  const edge = start < end ? { left: within(start) } : { right: within(end) }
  const { top, bottom } = bar.getBoundingClientRect()
  if (top > container.top + container.height / 2) return { ...edge, bottom: container.bottom - top + gap }
  return { ...edge, top: Math.max(0, bottom - container.top) + gap }
}
