import { afterEach, expect, test, vi } from 'vitest'
import fetchAgain from './fetchAgain'

afterEach(() => void vi.restoreAllMocks())

test('while the connection is broken, a request is repeated, unless it may change something', async () => {
  const fetch = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response('here'))
  const disconnect = () => fetch.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  const read = async (init?: RequestInit) => (await fetchAgain('answer.json', init)).text()
  disconnect()
  expect(await read()).toBe('here')
  disconnect()
  await expect(read({ method: 'POST' })).rejects.toThrow('Failed to fetch')
  expect(fetch).toHaveBeenCalledTimes(3)
})

test('in a long outage, and for other servers, a request fails at once', async () => {
  const fetch = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'))
  await expect(fetchAgain('https://elsewhere.example/')).rejects.toThrow('Failed to fetch')
  const now = performance.now()
  const clock = vi
    .spyOn(performance, 'now')
    .mockReturnValueOnce(now)
    .mockReturnValue(now + 10_000)
  await expect(fetchAgain('answer.json')).rejects.toThrow('Failed to fetch')
  fetch.mockResolvedValueOnce(new Response('cached'))
  await fetchAgain('tool.js')
  await expect(fetchAgain('answer.json')).rejects.toThrow('Failed to fetch')
  clock.mockRestore()
  expect(fetch).toHaveBeenCalledTimes(4)
})
