import type Handle from './Handle'
import { handles, listen } from './Handle'

/**
 * Keeps an element of the page's top layer beside another one, whatever moves or changes its size; above it where it
 * would cover what is `below`.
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
    // A phone's keyboard covers part of the page without changing the window.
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

/** Below the anchor if there is room, else above it, else where the most of it can be seen. */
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
