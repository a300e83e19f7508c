import type Handle from './Handle'

/** Milliseconds after which the clock is looked at: a browser's timers stand still while the machine sleeps. */
const look = 10_000

/** Does something every so many milliseconds, and soon after a sleep that was longer. */
export default function repeat(pause: number, act: () => void): Handle {
  const step = pause / Math.ceil(pause / look) || look
  let last = Date.now()
  const timer = setInterval(() => {
    const now = Date.now()
    // Somebody may have put the clock back.
    if (Math.abs(now - last) < pause - step / 2) return
    last = now
    act()
  }, step)
  return { remove: () => clearInterval(timer) }
}
