import type Handle from './Handle'

/** Milliseconds between checks of the clock, because timers stop while the computer is asleep. */
const checkInterval = 10_000

/** Calls a function at an interval in milliseconds, and soon after the computer wakes up if it slept longer. */
export default function repeat(interval: number, callback: () => void): Handle {
  const step = interval / Math.ceil(interval / checkInterval) || checkInterval
  let last = Date.now()
  const timer = setInterval(() => {
    const now = Date.now()
    // The clock may have been set back.
    if (Math.abs(now - last) < interval - step / 2) return
    last = now
    callback()
  }, step)
  return { remove: () => clearInterval(timer) }
}
