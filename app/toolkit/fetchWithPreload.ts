import fetchAgain from './fetchAgain'

declare global {
  /** Requests that the start page sent before any script had loaded, by URL. */
  var preloadedResponses: Record<string, Promise<Response>> | undefined
}

/** Milliseconds since the page opened after which an unused response may be outdated. */
const maxAge = 30_000

/** Like `fetch`, but uses the response to an earlier request by the start page if there is one. */
export default async function fetchWithPreload(url: string, init: RequestInit = {}): Promise<Response> {
  const response = await takePreloadedResponse(url, init)
  return response?.ok ? response : fetchAgain(url, init)
}

async function takePreloadedResponse(url: string, init: RequestInit): Promise<Response | undefined> {
  const preloaded = globalThis.preloadedResponses
  const { href } = new URL(url, document.baseURI)
  const response = preloaded?.[href]
  // The start page's requests have no body, headers, or credentials, so a request with any of them is a different one.
  const isPlain = !init.body && !init.headers && init.credentials !== 'include'
  if (!response || !isPlain) return undefined
  delete preloaded[href]
  if (performance.now() > maxAge) return undefined
  const { signal } = init
  const aborted = new Promise<never>((_, reject) => {
    if (signal?.aborted) reject(signal.reason)
    signal?.addEventListener('abort', () => reject(signal.reason), { once: true })
  })
  return Promise.race([response.catch(() => undefined), aborted])
}
