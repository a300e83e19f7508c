declare global {
  /** What the start page asked for before any script was there to ask, by address. */
  var askedAhead: Record<string, Promise<Response>> | undefined
}

/** Milliseconds after which an answer that nobody has taken yet may be out of date. */
const limit = 30_000

/** `fetch`, but what the start page has asked for already isn't asked for again. */
export default async function fetchOnce(url: string, init: RequestInit = {}): Promise<Response> {
  const response = await takeAnswer(url, init)
  return response?.ok ? response : fetch(url, init)
}

async function takeAnswer(url: string, init: RequestInit): Promise<Response | undefined> {
  const asked = globalThis.askedAhead
  const { href } = new URL(url, document.baseURI)
  const answer = asked?.[href]
  // Whoever brings a body, headers or the browser's credentials asks for something else.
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
