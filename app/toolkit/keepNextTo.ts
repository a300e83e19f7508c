import type Handle from './Handle'
import { handles, listen } from './Handle'

/**
 * Keeps an element of the top layer next to `anchor` whenever something moves or is resized. It goes above the anchor
 * if it would otherwise cover `elementBelow`.
 */
export default function keepNextTo(
  element: HTMLElement,
  anchor: HTMLElement,
  elementBelow?: Element | null,
): Handle {
  const updatePosition = () => placeNextTo(element, anchor, elementBelow)
  const observer = new ResizeObserver(updatePosition)
  observer.observe(element)
  updatePosition()
  return handles(
    listen(window, 'resize', updatePosition),
    // The on-screen keyboard of phones changes only the size of the visual viewport.
    listen(window.visualViewport ?? window, 'resize', updatePosition),
    listen(window, 'scroll', updatePosition, { capture: true, passive: true }),
    { remove: () => observer.disconnect() },
  )
}

export function placeNextTo(element: HTMLElement, anchor: HTMLElement, elementBelow?: Element | null): void {
  const { offsetWidth: width, offsetHeight: height, style } = element
  const { offsetTop = 0, height: visibleHeight = window.innerHeight } = window.visualViewport ?? {}
  const available = { width: document.documentElement.clientWidth, height: offsetTop + visibleHeight }
  const isRtl = getComputedStyle(anchor).direction === 'rtl'
  const bottomLimit = elementBelow?.getBoundingClientRect().top
  const { left, top } = positionNextTo(
    anchor.getBoundingClientRect(),
    { width, height },
    available,
    isRtl,
    bottomLimit,
  )
  style.left = `${left}px`
  style.top = `${top}px`
}

interface Size {
  width: number
  height: number
}

const gap = 6
const margin = 8

/** Below the anchor if there is room, otherwise above it, otherwise where most of it is visible. */
export function positionNextTo(
  anchor: { left: number; right: number; top: number; bottom: number },
  size: Size,
  available: Size,
  isRtl = false,
  bottomLimit = available.height,
): { left: number; top: number } {
  const below = anchor.bottom + gap
  const above = anchor.top - gap - size.height
  const top = below + size.height <= bottomLimit - margin ? below : above >= margin ? above : below
  const left = isRtl ? anchor.right - size.width : anchor.left
  const clamp = (value: number, length: number, total: number) =>
    Math.max(margin, Math.min(value, total - margin - length))
  return { left: clamp(left, size.width, available.width), top: clamp(top, size.height, available.height) }
}
