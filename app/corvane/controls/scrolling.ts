/** The offset that the content moves to, and the milliseconds that this takes. */
export interface Motion {
  target: number
  duration: number
}

/** Heights in pixels. */
export interface Heights {
  view: number
  content: number
}

/** How much the speed, in pixels per millisecond, drops in each millisecond. */
const deceleration = 0.001
const minFlickSpeed = 0.2
const maxFlickTime = 200

/** How the content keeps moving after a flick, or null if the gesture wasn't one. */
export function getFlickMotion(
  offset: number,
  movement: number,
  time: number,
  heights: Heights,
): Motion | null {
  const speed = movement / Math.max(time, 1)
  if (Math.abs(speed) <= minFlickSpeed || time >= maxFlickTime) return null
  if (heights.view > heights.content) return { target: 0, duration: 300 }
  const duration = Math.abs(speed) / deceleration
  const distance = (Math.sign(speed) * speed ** 2) / (2 * deceleration)
  const bottom = heights.view - heights.content
  if (offset + distance > 0) {
    const timeToTop = getSlideTime(-offset, speed)
    return { target: 0, duration: timeToTop <= 20 ? 300 : timeToTop }
  }
  if (offset + distance < bottom) return { target: bottom, duration: getSlideTime(offset - bottom, speed) }
  return { target: offset + distance, duration }
}

/** Moves content back that was pulled beyond an end. */
export function clampToBounds(offset: number, { view, content }: Heights): Motion {
  const target = view > content || offset > 0 ? 0 : Math.max(offset, view - content)
  return { target, duration: 500 }
}

/** The milliseconds, in steps of 20, that the content takes to slide this far. */
function getSlideTime(distance: number, speed: number): number {
  const initialSpeed = Math.abs(speed)
  const remaining = Math.max(0, initialSpeed ** 2 - 2 * deceleration * Math.max(0, distance))
  const time = (initialSpeed - Math.sqrt(remaining)) / deceleration
  return Math.min(Math.ceil(time / 20) * 20, Math.floor(initialSpeed / deceleration / 20) * 20)
}
