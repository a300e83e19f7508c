import { onTestFinished } from 'vitest'

/**
 * Holds back requests to matching URLs until the returned function is called. So a test can check what the page shows
 * in the meantime, even on a slow computer.
 */
export default function holdRequests(url: RegExp): () => void {
  const { fetch } = window
  let release = () => {}
  const released = new Promise<void>((resolve) => {
    release = resolve
  })
  window.fetch = async (input, options) => {
    const request = input instanceof Request ? input : null
    if (url.test(request?.url ?? String(input))) {
      const signal = options?.signal ?? request?.signal
      await Promise.race([released, new Promise((resolve) => signal?.addEventListener('abort', resolve))])
    }
    return fetch(input, options)
  }
  onTestFinished(() => {
    release()
    window.fetch = fetch
  })
  return release
}
