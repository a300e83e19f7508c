import { afterEach, expect, test, vi } from 'vitest'
import type { Run } from '../processing/Task'
import { runInWorkspace } from './tool'

afterEach(() => vi.useRealTimers())

test('an analysis that waits for its turn reports that, but not if it has already failed', async () => {
  vi.useFakeTimers()
  const info = vi.fn()
  const { signal } = new AbortController()
  const start = (scratchDatabase: () => Promise<never>) => {
    const run = { info, signal, context: { database: { scratchDatabase } } } as unknown as Run
    return runInWorkspace(run, undefined, async () => {})
  }
  await expect(start(() => Promise.reject(new Error('There is no room.')))).rejects.toThrow('room')
  vi.advanceTimersByTime(60_000)
  expect(info).not.toHaveBeenCalled()
  void start(() => new Promise(() => {}))
  await vi.advanceTimersByTimeAsync(60_000)
  expect(info).toHaveBeenCalledOnce()
})
