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
import simulateFailure, { type Disturbed, type Failure } from './simulateFailure'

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

interface Visit extends BrowserContextOptions {
  /** Another address of the same services. */
  root?: string
  /** In the place of the application's own configuration. */
  config?: object | string
  /** Further files of the application, by their paths. */
  files?: Record<string, string | Buffer>
  /** Requests that fail, and how. */
  fails?: [address: Disturbed, failure: Failure]
  /** Runs in the page before any of its own scripts. */
  before?: () => unknown
  /** Answers some of the page's requests itself. */
  serve?: (page: Page) => Promise<unknown>
}

const types: Record<string, string> = {
  css: 'text/css',
  js: 'text/javascript',
  json: 'application/json',
  png: 'image/png',
}

/** Opens the built application; what went wrong in it stands in `errors`, and what it asked for in `asked`. */
export async function openApplication(
  query = '',
  { root = inject('services'), config, files = {}, fails, before, serve, ...options }: Visit = {},
) {
  // What tests wait for is text that runs in the page, which its own policy forbids; some look at that, too.
  // A page tells days by its reader's time zone, and tests run in any.
  const usual = { viewport: { width: 1280, height: 800 }, bypassCSP: true, timezoneId: 'UTC' }
  const context = await browser.newContext({ ...usual, ...options })
  // A busy machine is no reason to fail.
  context.setDefaultTimeout(60_000)
  const page = await context.newPage()
  pages.push(page)
  const errors: string[] = []
  // What comes late on a busy machine is no mistake; whoever misses it finds out.
  const note = (text: string) =>
    (fails || !text.includes('There was no response within')) && errors.push(text)
  page.on('pageerror', (error) => note(String(error)))
  page.on('console', (message) => {
    if (message.type() === 'error') note(message.text())
  })
  await page.addInitScript(paintNothing)
  // Some of the browsers that the page is for have neither.
  await page.addInitScript(() => ['parse', 'canParse'].map((name) => Reflect.deleteProperty(URL, name)))
  if (before) await page.addInitScript(before)
  const asked: string[] = []
  const awaited = new Set<Request>()
  page.on('request', (request) => {
    asked.push(request.url())
    awaited.add(request)
  })
  for (const end of ['requestfinished', 'requestfailed'] as const)
    page.on(end as 'requestfinished', (request) => awaited.delete(request))
  if (config !== undefined) {
    const body = typeof config === 'string' ? config : JSON.stringify(config)
    await page.route('**/config.json', (route) =>
      new URL(route.request().url()).pathname === '/config.json' ? route.fulfill({ body }) : route.continue(),
    )
  }
  for (const [path, body] of Object.entries(files)) {
    const contentType = types[path.split('.').at(-1)!]
    await page.route(`${root}/${path}`, (route) => route.fulfill({ body, contentType }))
  }
  await serve?.(page)
  if (fails) await simulateFailure(page, ...fails)
  // Of a page that lacks a file for ever, no browser says that it is loaded.
  await page.goto(`${root}/${query}`, {
    waitUntil: fails?.[1] === 'silence' ? 'commit' : 'load',
  })
  /** Until nothing more has been asked for some milliseconds. */
  const rest = (time = 250, message?: string) => {
    const countAwaited = async () => {
      if (!awaited.size) await page.waitForTimeout(time)
      return awaited.size
    }
    return expect.poll(countAwaited, { message }).toBe(0)
  }
  return { page, errors, asked, rest }
}

/** Everything is in its place, but the browser needn't paint it; whoever asks what can be read disables this sheet. */
function paintNothing() {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(':root { opacity: 0 }')
  document.adoptedStyleSheets.push(sheet)
}

/** Gives an open page another application, as the builder does: with a map of its own, and nothing open. */
export function configure(page: Page, config: object): Promise<void> {
  return inPage(
    page,
    `const { default: topic } = await import('toolkit/topic')
    const { default: ConfigLoader } = await import('kesto/ConfigLoader')
    const { complete } = await ConfigLoader.getInstance().prepare(${JSON.stringify(config)})
    const isLaidOut = new Promise((resolve) => {
      const handle = topic.subscribe('preloadWidgetsLoaded', () => (handle.remove(), resolve()))
    })
    const map = structuredClone(complete.map)
    topic.publish('builder/setAppConfig', complete)
    topic.publish('builder/mapChanged', map)
    await isLaidOut`,
  )
}

/** Where nobody looks at what the map shows, each change of what lies above it would draw it anew. */
export async function stopDrawing(page: Page | Frame): Promise<void> {
  await page.waitForFunction('globalThis._viewerMap?.loaded')
  await page.evaluate('for (const id of _viewerMap.layerIds) _viewerMap.getLayer(id).suspend()')
}

const pixel = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==',
  'base64',
)

/** To `serve` where nobody looks at what the map shows: the services need draw none of it. */
export function leaveMapBlank(page: Page): Promise<unknown> {
  return page.route(
    ({ pathname, searchParams }) =>
      /\/MapServer\/tile\//.test(pathname) ||
      (/\/export(Image)?$/.test(pathname) && searchParams.get('f') === 'image'),
    (route) => route.fulfill({ contentType: 'image/png', body: pixel }),
  )
}

/**
 * For cases that differ in their configuration: the first opens a page, the others go on with it, and only what
 * fails leaves the next one with a fresh page:
 *
 *     const openNext = inTurn('?locale=ar')
 *     test.each(configs)('%s', async (config) => {
 *       const { page } = await openNext(config)
 */
export function inTurn(query?: string, visit: Visit = {}, goOn = configure) {
  let opened: Awaited<ReturnType<typeof openApplication>> | undefined
  return async (config: object) => {
    onTestFailed(() => {
      opened = undefined
    })
    if (opened) {
      opened.errors.length = opened.asked.length = 0
      await goOn(opened.page, config)
    } else {
      opened = await openApplication(query, { ...visit, config })
      pages.splice(pages.indexOf(opened.page), 1)
    }
    return opened
  }
}

/** Runs in the page, with the application's own modules at hand. */
export function inPage<T>(page: Page | Frame, code: string): Promise<T> {
  return page.evaluate(`(async () => { ${code} })()`) as Promise<T>
}

/** For a button that goes when the page has done by itself what it offers: that may be any moment. */
export function pressIfThere(button: Locator): Promise<void> {
  return button.evaluateAll((nodes: HTMLElement[]) => {
    for (const node of nodes) node.click()
  })
}

/** Whether the browser would ask before it leaves the page. */
export function asksToLeave(page: Page): Promise<boolean> {
  return inPage(page, "return !dispatchEvent(new Event('beforeunload', { cancelable: true }))")
}

/** Opens the application in the place of a page that a phone has dropped in the background, without another word. */
export async function dropAndReopen(page: Page): Promise<Page> {
  await inPage(
    page,
    `Object.defineProperty(document, 'hidden', { value: true })
    document.dispatchEvent(new Event('visibilitychange'))`,
  )
  return crashAndReopen(page)
}

/** The same for a page that crashes while somebody is at it. */
export async function crashAndReopen(page: Page): Promise<Page> {
  const [context, address] = [page.context(), page.url()]
  const tools = await context.newCDPSession(page)
  const gone = page.waitForEvent('crash')
  // Nobody is left to answer.
  tools.send('Page.crash').catch(() => {})
  await gone
  await page.close()
  await context.setOffline(false)
  const next = await context.newPage()
  await next.goto(address)
  return next
}

/** From the header, on the portal's own page. */
export async function signInAtPortal(page: Page, who: 'publisher' | 'viewer'): Promise<void> {
  const section = page.locator('.signin-section')
  const [popup] = await Promise.all([page.waitForEvent('popup'), section.getByText('Sign In').click()])
  await answerPortal(popup, who)
  await section.getByText(inject('accounts')[who].username).waitFor()
}

export async function answerPortal(popup: Page, who: 'publisher' | 'viewer'): Promise<void> {
  const { username, password } = inject('accounts')[who]
  await popup.fill('input[name="username"]', username)
  await popup.fill('input[name="password"]', password)
  await popup.press('input[name="password"]', 'Enter')
}

/** As the sign-in page would. */
export async function signIn(page: Page, who: 'publisher' | 'viewer' = 'publisher'): Promise<void> {
  // Before that it doesn't know its portal.
  await page.waitForFunction('globalThis._viewerMap')
  await inPage(
    page,
    `const { username, password } = ${JSON.stringify(inject('accounts')[who])}
    const content = { f: 'json', username, password, client: 'referer', referer: location.origin }
    const body = new URLSearchParams(content)
    const answer = await fetch('/portal/sharing/rest/generateToken', { method: 'POST', body })
    const { default: tokenUtils } = await import('kesto/tokenUtils')
    await tokenUtils.registerToken((await answer.json()).token)`,
  )
}
