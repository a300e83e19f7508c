import { onTestFinished, vi } from 'vitest'

/**
 * Records the page's requests from now on. The returned function waits until all of them have ended and their callers
 * have used the responses, so that no late response changes the page afterwards.
 */
export default function trackRequests(): () => Promise<void> {
  const fetchSpy = vi.spyOn(window, 'fetch')
  onTestFinished(() => fetchSpy.mockRestore())
  const { results } = fetchSpy.mock
  const first = results.length
  return async () => {
    let count = 0
    while (results.length > count) {
      count = results.length
      await Promise.allSettled(results.slice(first).map(({ value }) => value))
      await new Promise((resolve) => setTimeout(resolve, 250))
    }
  }
}
