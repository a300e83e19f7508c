declare global {
  /** Requests that the start page sent before any script had loaded, by URL. */
  var askedAhead: Record<string, Promise<Response>> | undefined
}

/** Milliseconds since the page opened after which an unused response may be outdated. */
const limit = 30_000

/** Like `fetch`, but uses the response to an earlier request by the start page if there is one. */
export default async function fetchOnce(url: string, init: RequestInit = {}): Promise<Response> {
  const response = await takeAnswer(url, init)
  return response?.ok ? response : fetch(url, init)
}

async function takeAnswer(url: string, init: RequestInit): Promise<Response | undefined> {
  const asked = globalThis.askedAhead
  const { href } = new URL(url, document.baseURI)
  const answer = asked?.[href]
  // The start page's requests have no body, headers, or credentials, so a request with any of them is a different one.
  const isPlain = !init.body && !init.headers && init.credentials !== 'include'
  if (!answer || !isPlain) return undefined
  delete asked[href]
  if (performance.now() > limit) return undefined
  const { signal } = init
  const stopped = new Promise<never>((_, reject) => {
    if (signal?.aborted) reject(signal.reason)
    signal?.addEventListener('abort', () => reject(signal.reason), { once: true })
  })
  return Promise.race([answer.catch(() => undefined), stopped])
}
