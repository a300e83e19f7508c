import { afterEach, expect, it, vi } from 'vitest'
import repeat from './repeat'

afterEach(() => void vi.useRealTimers())

it('follows the clock, even after the computer was asleep', () => {
  vi.useFakeTimers({ now: 0 })
  const act = vi.fn()
  const handle = repeat(3600_000, act)
  vi.advanceTimersByTime(3 * 3600_000)
  expect(act).toHaveBeenCalledTimes(3)
  // Timers don't run while the computer is asleep.
  vi.setSystemTime(15 * 3600_000)
  vi.advanceTimersByTime(20_000)
  expect(act).toHaveBeenCalledTimes(4)
  handle.remove()
  const never = repeat(Number.POSITIVE_INFINITY, act)
  vi.advanceTimersByTime(3600_000)
  never.remove()
  expect(act).toHaveBeenCalledTimes(4)
})
