import type BaseWidget from 'kesto/BaseWidget'
import { containerOf } from 'kesto/placing'

/** Around a widget that stands beside its icon, in pixels. */
const gap = 5

/**
 * Stands a widget below the icon in a header, as far as the page lets it; without an icon, at the trailing edge.
 * The side nearer to the page's edge stays in line with the icon's, so that the widget has room to grow.
 */
export default function placeBeside(
  icon: HTMLElement | undefined,
  header: HTMLElement,
  widget: BaseWidget,
): void {
  const { relativeTo = 'map' } = widget.position
  const container = containerOf({ relativeTo }).getBoundingClientRect()
  const trailing = isRTL ? container.left : container.right
  const { left, right } = icon?.getBoundingClientRect() ?? { left: trailing, right: trailing }
  const [before, after] = [left - container.left, container.right - right]
  const [start, end] = isRTL ? [after, before] : [before, after]
  const room = container.width - widget.domNode.offsetWidth - gap
  const within = (distance: number) => Math.max(gap, Math.min(distance, room))
  const edge = start < end ? { left: within(start) } : { right: within(end) }
  const top = Math.max(0, header.getBoundingClientRect().bottom - container.top) + gap
  widget.setPosition({ relativeTo, ...edge, top, zIndex: 101 })
}
