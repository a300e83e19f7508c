import { onTestFinished, vi } from 'vitest'

/**
 * Records the page's requests from now on. The returned function waits until all of them have ended and their callers
 * have used the responses, so that no late response changes the page afterwards.
 */
export default function followRequests(): () => Promise<void> {
  const asked = vi.spyOn(window, 'fetch')
  onTestFinished(() => asked.mockRestore())
  const { results } = asked.mock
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
