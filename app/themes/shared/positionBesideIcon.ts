import type { Position } from 'kesto/AppConfig'
import type BaseWidget from 'kesto/BaseWidget'
import overlays from 'kesto/overlays'
import { containerOf } from 'kesto/positioning'

/** The space around a widget beside its icon, in pixels. */
const gap = 5

export default function positionBesideIcon(
  icon: HTMLElement | undefined,
  bar: HTMLElement,
  widget: BaseWidget,
): void {
  const { relativeTo = 'map' } = widget.position
  const position = getPositionBesideIcon(icon, bar, widget.domNode.offsetWidth, containerOf({ relativeTo }))
  widget.domNode.classList.add('beside-icon')
  widget.setPosition({ relativeTo, ...position, zIndex: 101 })
  overlays.arrange()
}

/**
 * Returns a position below the icon in a bar, or above it if the bar is at the bottom, as far as the page allows.
 * Without an icon, it is at the trailing edge. The widget is aligned with the icon's side that is closer to the page's
 * edge, so that it has room to grow.
 */
export function getPositionBesideIcon(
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
  const maxDistance = container.width - width - gap
  const clamp = (distance: number) => Math.max(gap, Math.min(distance, maxDistance))
  const edge = start < end ? { left: clamp(start) } : { right: clamp(end) }
  const { top, bottom } = bar.getBoundingClientRect()
  if (top > container.top + container.height / 2) return { ...edge, bottom: container.bottom - top + gap }
  return { ...edge, top: Math.max(0, bottom - container.top) + gap }
}
