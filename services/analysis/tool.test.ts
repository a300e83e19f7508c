import { afterEach, expect, test, vi } from 'vitest'
import type { Run } from '../processing/Task'
import { inWorkspace } from './tool'

afterEach(() => vi.useRealTimers())

test('an analysis that waits for its turn reports that, but not if it has already failed', async () => {
  vi.useFakeTimers()
  const say = vi.fn()
  const { signal } = new AbortController()
  const begin = (workshop: () => Promise<never>) => {
    const run = { say, signal, context: { database: { workshop } } } as unknown as Run
    return inWorkspace(run, undefined, async () => {})
  }
  await expect(begin(() => Promise.reject(new Error('There is no room.')))).rejects.toThrow('room')
  vi.advanceTimersByTime(60_000)
  expect(say).not.toHaveBeenCalled()
  void begin(() => new Promise(() => {}))
  await vi.advanceTimersByTimeAsync(60_000)
  expect(say).toHaveBeenCalledOnce()
})
