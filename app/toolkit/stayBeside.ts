import type Handle from './Handle'
import { handles, listen } from './Handle'

/**
 * Keeps an element of the top layer next to `around` whenever something moves or is resized; above it, if it would
 * otherwise cover `below`.
 */
export default function stayBeside(
  element: HTMLElement,
  around: HTMLElement,
  below?: Element | null,
): Handle {
  const place = () => placeBeside(element, around, below)
  const sizes = new ResizeObserver(place)
  sizes.observe(element)
  place()
  return handles(
    listen(window, 'resize', place),
    // The on-screen keyboard of phones changes only the size of the visual viewport.
    listen(window.visualViewport ?? window, 'resize', place),
    listen(window, 'scroll', place, { capture: true, passive: true }),
    { remove: () => sizes.disconnect() },
  )
}

export function placeBeside(element: HTMLElement, around: HTMLElement, below?: Element | null): void {
  const { offsetWidth: width, offsetHeight: height, style } = element
  const { offsetTop = 0, height: shown = window.innerHeight } = window.visualViewport ?? {}
  const room = { width: document.documentElement.clientWidth, height: offsetTop + shown }
  const isRight = getComputedStyle(around).direction === 'rtl'
  const floor = below?.getBoundingClientRect().top
  const { left, top } = besideOf(around.getBoundingClientRect(), { width, height }, room, isRight, floor)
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
export function besideOf(
  anchor: { left: number; right: number; top: number; bottom: number },
  size: Size,
  room: Size,
  isRight = false,
  floor = room.height,
): { left: number; top: number } {
  const below = anchor.bottom + gap
  const above = anchor.top - gap - size.height
  const top = below + size.height <= floor - margin ? below : above >= margin ? above : below
  const left = isRight ? anchor.right - size.width : anchor.left
  const keep = (value: number, length: number, all: number) =>
    Math.max(margin, Math.min(value, all - margin - length))
  return { left: keep(left, size.width, room.width), top: keep(top, size.height, room.height) }
}
