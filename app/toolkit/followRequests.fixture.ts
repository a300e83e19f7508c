import { onTestFinished, vi } from 'vitest'

/**
 * Notes what the page asks for from now on. The function that comes back waits until all of that was answered or given
 * up, and whoever asked has taken it: what a late answer could change has changed by then.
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
