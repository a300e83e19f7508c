import type { Page, Route } from 'playwright-core'

const html = {
  status: 200,
  contentType: 'text/html',
  body: '<!doctype html><title>Hello</title><h1>Hello</h1>',
}
const errorJSON = { error: { code: 500, message: 'The service is resting.', details: [] } }

/** Every way in which a file or a service can fail. */
const responses = {
  missing: (route: Route) => route.fulfill({ status: 404, contentType: 'text/plain', body: 'Not found' }),
  broken: (route: Route) => route.fulfill({ status: 500, contentType: 'text/plain', body: 'Broken' }),
  html: (route: Route) => route.fulfill(html),
  error: (route: Route) => route.fulfill({ status: 200, json: errorJSON }),
  /** An empty record. */
  empty: (route: Route) => route.fulfill({ status: 200, json: {} }),
  async half(route: Route) {
    const response = await route.fetch()
    const body = await response.body()
    await route.fulfill({ response, body: body.subarray(0, body.length >> 1) })
  },
  /** Never responds. */
  silence: async () => {},
}

/** Advances the page's clock until the page stops waiting for a response and says so. The clock has to be installed. */
export async function advanceToTimeout(page: Page, isReported: () => Promise<boolean>): Promise<void> {
  while (!(await isReported())) await page.clock.fastForward(5000)
}

export type Failure = keyof typeof responses
export type UrlPattern = string | RegExp | ((url: URL) => boolean)
export const failures = Object.keys(responses) as Failure[]

/**
 * Makes all requests to matching URLs fail from now on. Call the function that it returns to stop that. Whatever the
 * failure, the rest of the page should keep working, and the user should be told what is missing.
 * Call `simulateFailure(page, /FeatureServer\/0\/query/, failure)` for each of the `failures`.
 */
export default async function simulateFailure(
  page: Page,
  url: UrlPattern,
  failure: Failure,
): Promise<() => Promise<void>> {
  const respond = (route: Route) => responses[failure](route).catch(() => {})
  await page.route(url, respond)
  return () => page.unroute(url, respond)
}
