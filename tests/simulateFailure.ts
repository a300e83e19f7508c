import type { Page, Route } from 'playwright-core'

const html = {
  status: 200,
  contentType: 'text/html',
  body: '<!doctype html><title>Hello</title><h1>Hello</h1>',
}
const record = { error: { code: 500, message: 'The service is resting.', details: [] } }

/** Every way in which a file or a service can let a page down. */
const answers = {
  missing: (route: Route) => route.fulfill({ status: 404, contentType: 'text/plain', body: 'Not found' }),
  broken: (route: Route) => route.fulfill({ status: 500, contentType: 'text/plain', body: 'Broken' }),
  html: (route: Route) => route.fulfill(html),
  error: (route: Route) => route.fulfill({ status: 200, json: record }),
  /** Of a record nothing but the braces. */
  empty: (route: Route) => route.fulfill({ status: 200, json: {} }),
  async half(route: Route) {
    const response = await route.fetch()
    const body = await response.body()
    await route.fulfill({ response, body: body.subarray(0, body.length >> 1) })
  },
  /** Ends with the page. */
  silence: async () => {},
}

/** Lets the time pass that a page waits for what never comes, until it says so. Its clock has to be installed. */
export async function giveUp(page: Page, isTold: () => Promise<boolean>): Promise<void> {
  while (!(await isTold())) await page.clock.fastForward(5000)
}

export type Failure = keyof typeof answers
export type Disturbed = string | RegExp | ((url: URL) => boolean)
export const failures = Object.keys(answers) as Failure[]

/**
 * Puts a failure in the way of all requests whose address fits, from now on; what it hands back clears the
 * way again. Each kind should leave the rest of the page alive, and tell the user what is missing:
 *
 *     for (const failure of failures) {
 *       const { page } = await openApplication('', { config })
 *       await simulateFailure(page, /FeatureServer\/0\/query/, failure)
 */
export default async function simulateFailure(
  page: Page,
  address: Disturbed,
  failure: Failure,
): Promise<() => Promise<void>> {
  const answer = (route: Route) => answers[failure](route).catch(() => {})
  await page.route(address, answer)
  return () => page.unroute(address, answer)
}
