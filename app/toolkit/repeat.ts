import type Handle from './Handle'

/** Milliseconds between checks of the clock, because timers stop while the computer is asleep. */
const look = 10_000

/** Calls a function at an interval in milliseconds, and soon after the computer wakes up if it slept longer. */
export default function repeat(pause: number, act: () => void): Handle {
  const step = pause / Math.ceil(pause / look) || look
  let last = Date.now()
  const timer = setInterval(() => {
    const now = Date.now()
    // The clock may have been set back.
    if (Math.abs(now - last) < pause - step / 2) return
    last = now
    act()
  }, step)
  return { remove: () => clearInterval(timer) }
}
