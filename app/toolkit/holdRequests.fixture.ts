import { onTestFinished } from 'vitest'

/**
 * Keeps what the page asks of such addresses waiting until the function that comes back is called: however slow the
 * machine is, a test sees what the page shows meanwhile.
 */
export default function holdRequests(address: RegExp): () => void {
  const { fetch } = window
  let release = () => {}
  const released = new Promise<void>((resolve) => {
    release = resolve
  })
  window.fetch = async (input, options) => {
    const request = input instanceof Request ? input : null
    if (address.test(request?.url ?? String(input))) {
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
