import {
  type Browser,
  type BrowserContextOptions,
  chromium,
  type Frame,
  type Locator,
  type Page,
  type Request,
} from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, inject, onTestFailed } from 'vitest'
import { findBrowser } from '../scripts/browser.mjs'
import simulateFailure, { type Failure, type UrlPattern } from './simulateFailure'

let browser: Browser
const pages: Page[] = []

beforeAll(async () => {
  browser = await chromium.launch({ executablePath: findBrowser() })
})
afterEach(async () => {
  for (const page of pages.splice(0)) await page.context().close()
})
afterAll(() => browser?.close())

export const phone: BrowserContextOptions = {
  viewport: { width: 390, height: 780 },
  isMobile: true,
  hasTouch: true,
}

interface PageOptions extends BrowserContextOptions {
  /** Another URL of the same services. */
  servicesUrl?: string
  /** Replaces the application's own configuration. */
  config?: object | string
  /** More files of the application, by their paths. */
  files?: Record<string, string | Buffer>
  /** Requests that fail, and how. */
  failingRequests?: [url: UrlPattern, failure: Failure]
  /** Runs in the page before any of its own scripts. */
  initScript?: () => unknown
  /** Responds to some of the page's requests. */
  serve?: (page: Page) => Promise<unknown>
}

const contentTypes: Record<string, string> = {
  css: 'text/css',
  js: 'text/javascript',
  json: 'application/json',
  png: 'image/png',
}

/** Opens the built application. `errors` lists the errors that it reports. */
export async function openApplication(
  query = '',
  {
    servicesUrl = inject('services'),
    config,
    files = {},
    failingRequests,
    initScript,
    serve,
    ...options
  }: PageOptions = {},
) {
  // Tests run code in the page, which its content security policy forbids. Some tests check the policy itself. Dates
  // depend on the browser's time zone, so it is always the same.
  const defaults = { viewport: { width: 1280, height: 800 }, bypassCSP: true, timezoneId: 'UTC' }
  const context = await browser.newContext({ ...defaults, ...options })
  // A test must not fail because the machine is busy.
  context.setDefaultTimeout(60_000)
  const page = await context.newPage()
  pages.push(page)
  const errors: string[] = []
  // Slow responses on a busy machine aren't errors. If a test needs the response, it fails anyway.
  const addError = (text: string) =>
    (failingRequests || !text.includes('There was no response within')) && errors.push(text)
  page.on('pageerror', (error) => addError(String(error)))
  page.on('console', (message) => {
    if (message.type() === 'error') addError(message.text())
  })
  await page.addInitScript(skipPainting)
  // Some of the supported browsers don't have these methods.
  await page.addInitScript(() => ['parse', 'canParse'].map((name) => Reflect.deleteProperty(URL, name)))
  if (initScript) await page.addInitScript(initScript)
  const requestedUrls: string[] = []
  const pendingRequests = new Set<Request>()
  page.on('request', (request) => {
    requestedUrls.push(request.url())
    pendingRequests.add(request)
  })
  for (const event of ['requestfinished', 'requestfailed'] as const)
    page.on(event as 'requestfinished', (request) => pendingRequests.delete(request))
  if (config !== undefined) {
    const body = typeof config === 'string' ? config : JSON.stringify(config)
    await page.route('**/config.json', (route) =>
      new URL(route.request().url()).pathname === '/config.json' ? route.fulfill({ body }) : route.continue(),
    )
  }
  for (const [path, body] of Object.entries(files)) {
    const contentType = contentTypes[path.split('.').at(-1)!]
    await page.route(`${servicesUrl}/${path}`, (route) => route.fulfill({ body, contentType }))
  }
  await serve?.(page)
  if (failingRequests) await simulateFailure(page, ...failingRequests)
  // If a file never arrives, the page never fires "load".
  await page.goto(`${servicesUrl}/${query}`, {
    waitUntil: failingRequests?.[1] === 'silence' ? 'commit' : 'load',
  })
  /** Waits until there has been no request for some milliseconds. */
  const waitForIdle = (time = 250, message?: string) => {
    const countPending = async () => {
      if (!pendingRequests.size) await page.waitForTimeout(time)
      return pendingRequests.size
    }
    return expect.poll(countPending, { message }).toBe(0)
  }
  return { page, errors, requestedUrls, waitForIdle }
}

/** Lays out the page without painting it, which saves time. Tests that check readability disable this style sheet. */
function skipPainting() {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(':root { opacity: 0 }')
  document.adoptedStyleSheets.push(sheet)
}

/** Opens another application in an open page, as the builder does, with its own map and nothing open. */
export function configure(page: Page, config: object): Promise<void> {
  return runInPage(
    page,
    `const { default: topic } = await import('toolkit/topic')
    const { default: ConfigLoader } = await import('kesto/ConfigLoader')
    const { complete } = await ConfigLoader.getInstance().prepare(${JSON.stringify(config)})
    const loaded = new Promise((resolve) => {
      const handle = topic.subscribe('preloadWidgetsLoaded', () => (handle.remove(), resolve()))
    })
    const map = structuredClone(complete.map)
    topic.publish('builder/setAppConfig', complete)
    topic.publish('builder/mapChanged', map)
    await loaded`,
  )
}

/** For tests that don't look at the map. Otherwise, it would be drawn again whenever something above it changes. */
export async function stopDrawing(page: Page | Frame): Promise<void> {
  await page.waitForFunction('globalThis._viewerMap?.loaded')
  await page.evaluate('for (const id of _viewerMap.layerIds) _viewerMap.getLayer(id).suspend()')
}

const pixel = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==',
  'base64',
)

/** For the `serve` option of tests that don't look at the map, so that the services don't have to draw it. */
export function leaveMapBlank(page: Page): Promise<unknown> {
  return page.route(
    ({ pathname, searchParams }) =>
      /\/MapServer\/tile\//.test(pathname) ||
      (/\/export(Image)?$/.test(pathname) && searchParams.get('f') === 'image'),
    (route) => route.fulfill({ contentType: 'image/png', body: pixel }),
  )
}

/**
 * For tests that only differ in their configuration. The first one opens a page, and the others reuse it. After a test
 * has failed, the next one gets a fresh page.
 * Call `const openNext = reusePage()` once, and `const { page } = await openNext(config)` in each test.
 */
export function reusePage(query?: string, options: PageOptions = {}, reconfigure = configure) {
  let opened: Awaited<ReturnType<typeof openApplication>> | undefined
  return async (config: object) => {
    onTestFailed(() => {
      opened = undefined
    })
    if (opened) {
      opened.errors.length = opened.requestedUrls.length = 0
      await reconfigure(opened.page, config)
    } else {
      opened = await openApplication(query, { ...options, config })
      pages.splice(pages.indexOf(opened.page), 1)
    }
    return opened
  }
}

/** Runs code in the page, which can import the application's modules. */
export function runInPage<T>(page: Page | Frame, code: string): Promise<T> {
  return page.evaluate(`(async () => { ${code} })()`) as Promise<T>
}

/** Presses a button if it is still there. The page may remove it at any moment, once it has done the same by itself. */
export function clickIfPresent(button: Locator): Promise<void> {
  return button.evaluateAll((nodes: HTMLElement[]) => {
    for (const node of nodes) node.click()
  })
}

/** Whether the browser would ask before it leaves the page. */
export function hasUnloadGuard(page: Page): Promise<boolean> {
  return runInPage(page, "return !dispatchEvent(new Event('beforeunload', { cancelable: true }))")
}

/** Simulates a phone that drops the page in the background without notice, and opens the application again. */
export async function dropAndReopen(page: Page): Promise<Page> {
  await runInPage(
    page,
    `Object.defineProperty(document, 'hidden', { value: true })
    document.dispatchEvent(new Event('visibilitychange'))`,
  )
  return crashAndReopen(page)
}

/** Like `dropAndReopen`, but the page crashes while it is being used. */
export async function crashAndReopen(page: Page): Promise<Page> {
  const [context, url] = [page.context(), page.url()]
  const session = await context.newCDPSession(page)
  const crash = page.waitForEvent('crash')
  // A crashed page doesn't respond.
  session.send('Page.crash').catch(() => {})
  await crash
  await page.close()
  await context.setOffline(false)
  const next = await context.newPage()
  await next.goto(url)
  return next
}

/** Signs in from the header, on the portal's own page. */
export async function signInAtPortal(page: Page, role: 'publisher' | 'viewer'): Promise<void> {
  const section = page.locator('.signin-section')
  const [popup] = await Promise.all([page.waitForEvent('popup'), section.getByText('Sign In').click()])
  await fillSignInForm(popup, role)
  await section.getByText(inject('accounts')[role].username).waitFor()
}

export async function fillSignInForm(popup: Page, role: 'publisher' | 'viewer'): Promise<void> {
  const { username, password } = inject('accounts')[role]
  await popup.fill('input[name="username"]', username)
  await popup.fill('input[name="password"]', password)
  await popup.press('input[name="password"]', 'Enter')
}

/** Signs in like the sign-in page, but without opening it. */
export async function signIn(page: Page, role: 'publisher' | 'viewer' = 'publisher'): Promise<void> {
  // Until the map exists, the application doesn't know its portal.
  await page.waitForFunction('globalThis._viewerMap')
  await runInPage(
    page,
    `const { username, password } = ${JSON.stringify(inject('accounts')[role])}
    const content = { f: 'json', username, password, client: 'referer', referer: location.origin }
    const body = new URLSearchParams(content)
    const response = await fetch('/portal/sharing/rest/generateToken', { method: 'POST', body })
    const { default: tokenUtils } = await import('kesto/tokenUtils')
    await tokenUtils.registerToken((await response.json()).token)`,
  )
}
