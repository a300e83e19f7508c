import { isSameOrigin } from './appUrl'

/** Milliseconds. A phone needs less to change networks. */
const patience = 8000

/** When the connection broke, if there hasn't been a response since. */
let brokenSince: number | undefined

/**
 * Like `fetch`, but if the connection to the page's own server breaks for some seconds, requests that change nothing are
 * repeated until it is back. In a longer outage, they fail at once, so that people know. Other servers may respond and
 * still keep scripts from reading the response, which looks the same, so they are asked only once.
 */
export default async function fetchAgain(url: string, init: RequestInit = {}): Promise<Response> {
  if (init.method === 'POST' || !isSameOrigin(url)) return fetch(url, init)
  let end: number | undefined
  for (;;) {
    try {
      const response = await fetch(url, init)
      // The browser has cached most scripts and style sheets, so they say nothing about the connection.
      if (!/\.(js|css)$/.test(url)) brokenSince = undefined
      return response
    } catch (error) {
      if (init.signal?.aborted) throw error
      brokenSince ??= performance.now()
      end ??= brokenSince + patience
      if (performance.now() > end) throw error
      await new Promise((resolve) => setTimeout(resolve, 1000))
    }
  }
}
