import { afterEach, expect, it, vi } from 'vitest'
import Retry from './Retry'

afterEach(() => void vi.useRealTimers())

it('tries again soon after an outage in which the map was moved', () => {
  vi.useFakeTimers()
  const load = vi.fn()
  const retry = new Retry(load)
  for (let moves = 0; moves < 5; moves++) {
    retry.schedule()
    retry.now()
  }
  retry.schedule()
  vi.advanceTimersByTime(4000)
  expect(load).toHaveBeenCalledTimes(6)
})
