/** The offset that the content moves to, and the milliseconds that this takes. */
export interface Motion {
  target: number
  duration: number
}

/** Heights in pixels. */
export interface Room {
  view: number
  content: number
}

/** How much the speed, in pixels per millisecond, drops in each millisecond. */
const deceleration = 0.001
const slowest = 0.2
const longest = 200

/** How the content keeps moving after a flick, or null if the gesture wasn't one. */
export function afterFlick(offset: number, movement: number, time: number, room: Room): Motion | null {
  const speed = movement / Math.max(time, 1)
  if (Math.abs(speed) <= slowest || time >= longest) return null
  if (room.view > room.content) return { target: 0, duration: 300 }
  const duration = Math.abs(speed) / deceleration
  const distance = (Math.sign(speed) * speed ** 2) / (2 * deceleration)
  const bottom = room.view - room.content
  if (offset + distance > 0) {
    const reached = timeTo(-offset, speed)
    return { target: 0, duration: reached <= 20 ? 300 : reached }
  }
  if (offset + distance < bottom) return { target: bottom, duration: timeTo(offset - bottom, speed) }
  return { target: offset + distance, duration }
}

/** Moves content back that was pulled beyond an end. */
export function withinBounds(offset: number, { view, content }: Room): Motion {
  const target = view > content || offset > 0 ? 0 : Math.max(offset, view - content)
  return { target, duration: 500 }
}

/** The milliseconds, in steps of 20, that the content takes to slide this far. */
function timeTo(distance: number, speed: number): number {
  const first = Math.abs(speed)
  const left = Math.max(0, first ** 2 - 2 * deceleration * Math.max(0, distance))
  const time = (first - Math.sqrt(left)) / deceleration
  return Math.min(Math.ceil(time / 20) * 20, Math.floor(first / deceleration / 20) * 20)
}
