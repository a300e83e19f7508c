import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, inject, onTestFinished, test } from 'vitest'
import { clickIfPresent, leaveMapBlank, openApplication, runInPage } from './openPage'
import type { Failure } from './simulateFailure'

const config = JSON.parse(readFileSync(new URL('../app/config.json', import.meta.url), 'utf8'))

/** The application's own configuration with more tools in its pool. */
function withTools(count: number) {
  const { widgets } = config.widgetPool
  const more = Array.from({ length: count }, (_, index) => ({ uri: widgets[index % widgets.length].uri }))
  return { ...config, widgetPool: { ...config.widgetPool, widgets: [...widgets, ...more] } }
}

test('the map appears after at most twenty requests, however many tools there are, and none is repeated', async () => {
  const { requestedUrls, errors } = await openApplication('', { config: withTools(45) })
  await expect.poll(() => requestedUrls.some((url) => url.includes('/tile/'))).toBe(true)
  const firstTile = requestedUrls.findIndex((url) => /\/tile\/|\/export\?/.test(url))
  const earlier = requestedUrls.slice(1, firstTile).filter((url) => !url.endsWith('/images/shortcut.png'))
  expect(earlier.length, earlier.join('\n')).toBeLessThanOrEqual(20)
  expect(new Set(earlier).size).toBe(earlier.length)
  expect(errors).toEqual([])
})

test('a URL that begins with two slashes opens the page with its own files', async () => {
  const { page, requestedUrls } = await openApplication('/')
  await page.getByRole('button', { name: 'Layer List' }).waitFor()
  expect(
    requestedUrls.filter((url) => /^http/.test(url) && !url.startsWith(`${inject('services')}/`)),
  ).toEqual([])
})

test("a configuration in the URL can't make the page send requests to another server", async () => {
  const other = 'http://other.example'
  const data = `data:application/json,{"portalUrl":"${other}/portal","map":{"itemId":"any"}}`
  const { page, requestedUrls } = await openApplication(`?config=${encodeURIComponent(data)}`)
  await page.getByText("on a server that this application doesn't accept").waitFor()
  // Some browsers ignore the import map if a module was requested before it.
  expect(await page.locator('[rel=modulepreload] ~ [type=importmap]').count()).toBe(0)
  expect(requestedUrls.filter((url) => url.startsWith(other))).toEqual([])
})

test('without the file that combines all manifests, each widget uses its own', async () => {
  const { page } = await openApplication('', {
    failingRequests: [/widgets-manifest\.json/, 'missing'],
    files: { 'widgets/Legend/nls/strings.json': '{"_widgetLabel": "What the colours mean"}' },
  })
  await page.getByRole('button', { name: 'What the colours mean' }).waitFor()
})

test('the tools appear, even if tiles never arrive', async () => {
  // Browsers send only six requests at a time to a server, even if some are never answered.
  const proxy = createServer((incoming, outgoing) => {
    if (incoming.url!.includes('/tile/')) return
    const { method, headers } = incoming
    const forwarded = request(incoming.url!, { method, headers }, (response) => {
      outgoing.writeHead(response.statusCode!, response.headers)
      response.pipe(outgoing)
    })
    incoming.pipe(forwarded.on('error', () => outgoing.destroy()))
  }).listen(0)
  onTestFinished(() => {
    proxy.closeAllConnections()
    proxy.close()
  })
  await once(proxy, 'listening')
  const { port } = proxy.address() as AddressInfo
  const { page } = await openApplication('', { proxy: { server: `http://localhost:${port}` } })
  await page.getByRole('button', { name: 'Layer List' }).waitFor()
})

test('without the file that combines the first texts, each tool uses its own', async () => {
  const { page } = await openApplication('', {
    failingRequests: [/nls\/en\.json/, 'missing'],
    files: { 'themes/FoldableTheme/widgets/HeaderController/nls/strings.json': '{"signin": "Come in"}' },
  })
  await page.getByText('Come in').waitFor()
})

test('a changed configuration takes effect on the next visit, even if the server lets browsers cache it', async () => {
  let title = 'Before'
  const server = createServer((incoming, outgoing) => {
    const { method, headers, url } = incoming
    if (url === '/config.json') {
      // Browsers cache such a file for a tenth of its age.
      outgoing.writeHead(200, {
        'content-type': 'application/json',
        'last-modified': new Date(0).toUTCString(),
      })
      return outgoing.end(JSON.stringify({ ...config, title }))
    }
    const forwarded = request(inject('services') + url, { method, headers }, (response) => {
      outgoing.writeHead(response.statusCode!, response.headers)
      response.pipe(outgoing)
    })
    incoming.pipe(forwarded.on('error', () => outgoing.destroy()))
  }).listen(0)
  onTestFinished(() => void server.close().closeAllConnections())
  await once(server, 'listening')
  const servicesUrl = `http://localhost:${(server.address() as AddressInfo).port}`
  const { page } = await openApplication('', { servicesUrl })
  const readTitle = () => page.title()
  await expect.poll(readTitle).toBe('Before')
  title = 'After'
  await page.reload()
  await expect.poll(readTitle).toBe('After')
})

test('the title appears before the map', async () => {
  const { page } = await openApplication('', {
    failingRequests: [/\/content\/items\/[^/]+\/data/, 'silence'],
  })
  await page.getByRole('heading', { name: config.title }).waitFor()
  expect(await page.locator('.corvane-map').count()).toBe(0)
})

/** Speeds up the page's timers until it is reloaded, so that the test doesn't have to wait for a timeout. */
function speedUpTimers() {
  const { setTimeout } = window
  window.setTimeout = ((callback: () => void, time = 0, ...more: unknown[]) =>
    setTimeout(callback, time / (sessionStorage['isReloaded'] ? 1 : 4), ...more)) as typeof setTimeout
}

const notLoaded = 'The application could not be loaded.'
const slow = 'This is taking longer than usual.'
const incomplete = 'Parts of the application could not be loaded.'
const item = /\/content\/items\/[^/]+\/data/

test.each<[problem: string, urlPattern: RegExp, failure: Failure, text: string]>([
  ['the first script is cut off', /assets\/texts-.*js/, 'half', notLoaded],
  ['the application never loads', /assets\/application-.*js/, 'silence', slow],
  ['the style sheet is cut off', /assets\/application-.*css/, 'half', notLoaded],
  ['the style sheet never loads', /assets\/application-.*css/, 'silence', notLoaded],
  ['the texts are missing', /nls\/(en|main)\.json/, 'missing', notLoaded],
  ['a script of the deployment never loads', /dynamic-modules\/preload/, 'silence', slow],
  [
    'the configuration can’t be read',
    /\/config\.json/,
    'broken',
    "The configuration config.json can't be read.",
  ],
  ['the configuration never loads', /\/config\.json/, 'silence', slow],
  ['the portal responds with a web page', /portals\/self/, 'html', "/portal can't be reached."],
  ['the portal never responds', /portals\/self/, 'silence', slow],
  ['the web map can’t be loaded', item, 'broken', "The map can't be shown: The server returned status 500."],
  ['the web map never loads', item, 'silence', slow],
  ['the tools are missing', /assets\/start-.*js/, 'missing', incomplete],
  ['the tools never load', /assets\/start-.*js/, 'silence', incomplete],
  [
    'the server returns a web page instead of the theme’s style sheet',
    /FoldableTheme\/common\.css/,
    'html',
    incomplete,
  ],
])(
  'when %s, the page says so in one sentence, and one button solves it',
  async (_, urlPattern, failure, text) => {
    let isFailing = true
    const { page } = await openApplication('', {
      failingRequests: [({ href }) => isFailing && urlPattern.test(href), failure],
      initScript: failure === 'silence' ? speedUpTimers : undefined,
      serve: leaveMapBlank,
    })
    const retryButton = page.getByRole('button', { name: 'Try again' })
    await page.getByText(text).filter({ visible: true }).waitFor()
    expect(await retryButton.count()).toBe(1)
    await runInPage(page, 'sessionStorage.isReloaded = true')
    isFailing = false
    await retryButton.click()
    // Some of the current elements belong to the page that is about to be replaced.
    await expect.poll(() => retryButton.count()).toBe(0)
    await page.getByRole('button', { name: 'Layer List' }).waitFor()
    await page.waitForFunction('globalThis._viewerMap?.loaded')
  },
)

test("a missing style sheet for the loading page doesn't delay the application, or show what it would hide", async () => {
  const { page } = await openApplication('', { failingRequests: [/loading\.css/, 'silence'] })
  const notice = page.locator('#ie-note')
  expect(await notice.evaluate((node) => getComputedStyle(node).display)).toBe('none')
  await page.getByRole('button', { name: 'Layer List' }).waitFor()
})

test("messages on the loading page are in the user's language", async () => {
  const { page } = await openApplication('?locale=ar', {
    failingRequests: [/assets\/application-.*js/, 'missing'],
  })
  await page.getByRole('button', { name: 'إعادة المحاولة' }).waitFor()
})

test.each<Failure>(['missing', 'silence'])(
  'a tool says that its script failed (%s), and opens once the script is available',
  async (failure) => {
    let isFailing = true
    const { page } = await openApplication('', {
      initScript: failure === 'silence' ? speedUpTimers : undefined,
      failingRequests: [({ href }) => isFailing && /assets\/LayerList-.*js/.test(href), failure],
    })
    await page.getByRole('button', { name: 'Layer List' }).click()
    await page.getByText(incomplete).waitFor()
    await page.getByRole('button', { name: 'OK', exact: true }).click()
    await page.getByText("This widget can't be loaded.").waitFor()
    // Requests that already hang stay that way. Only new ones succeed.
    isFailing = false
    await page.getByRole('region', { name: 'Layer List' }).getByRole('button', { name: 'Try again' }).click()
    await page.getByText('Counties and States').waitFor()
  },
)

test('trying again offline keeps the page, and trying again online loads the tool, if necessary with a new page', async () => {
  let isFailing = true
  const { page } = await openApplication('', {
    failingRequests: [({ href }) => isFailing && /assets\/LayerList-.*js/.test(href), 'missing'],
  })
  const tool = page.getByRole('button', { name: 'Layer List' })
  await tool.waitFor()
  const readView = (code = '') =>
    runInPage<number[]>(
      page,
      `const { x, y } = (${code} _viewerMap).extent.getCenter()
       return [x, y, _viewerMap.getScale()].map(Math.round)`,
    )
  const expectedView = await readView('await _viewerMap.centerAndZoom([-96.7, 40.8], 12),')
  await tool.click()
  await page.getByText(incomplete).waitFor()
  let loads = 0
  page.on('load', () => loads++)
  const retryButton = page.locator('.kesto-message').getByRole('button', { name: 'Try again' })
  await page.context().setOffline(true)
  await retryButton.click()
  await retryButton.and(page.locator(':focus')).waitFor()
  await page.context().setOffline(false)
  // The file is still missing, and the next message may appear before the old one has closed.
  const oldMessage = (await page.locator('.kesto-message').elementHandle())!
  await retryButton.click()
  await oldMessage.waitForElementState('hidden')
  await retryButton.waitFor()
  expect([loads, await readView()]).toEqual([0, expectedView])
  isFailing = false
  await Promise.all([page.waitForEvent('load'), retryButton.click()])
  await page.getByText('Counties and States').waitFor()
  await expect.poll(() => readView()).toEqual(expectedView)
})

test("a tool that loads on the second try doesn't need a new page", async () => {
  let isFailing = true
  const { page } = await openApplication('', {
    failingRequests: [({ href }) => isFailing && /assets\/LayerList-.*js/.test(href), 'missing'],
  })
  await page.getByRole('button', { name: 'Layer List' }).click()
  await page.getByText(incomplete).waitFor()
  await runInPage(page, 'globalThis.isFirst = true')
  isFailing = false
  await page.locator('.kesto-message').getByRole('button', { name: 'Try again' }).click()
  await page.getByText('Counties and States').waitFor()
  expect(await runInPage(page, 'return isFirst')).toBe(true)
})

test('missing icons appear when the connection is back', async () => {
  let isBroken = true
  const { page } = await openApplication('', {
    failingRequests: [({ href }) => isBroken && /\/(group_)?icon\.png/.test(href), 'missing'],
  })
  const icons = () =>
    runInPage<boolean[]>(
      page,
      'return [...document.querySelectorAll(\'[src$="icon.png"]\')].map(({ naturalWidth }) => naturalWidth > 0)',
    )
  await page.getByRole('button', { name: 'Layer List' }).waitFor()
  await expect.poll(icons).toContain(false)
  isBroken = false
  await runInPage(page, "dispatchEvent(new Event('online'))")
  await expect.poll(icons).not.toContain(false)
})

test('layers that failed can be requested again, and open tools stay open', async () => {
  let isFailing = true
  const { page } = await openApplication('', {
    failingRequests: [({ href }) => isFailing && /Land\/MapServer\?/.test(href), 'broken'],
  })
  const text = page.getByText("Some layers can't be loaded.")
  await text.waitFor()
  await page.getByRole('button', { name: 'Legend' }).click()
  const legend = page.getByRole('region', { name: 'Legend' })
  await legend.waitFor()
  isFailing = false
  await clickIfPresent(page.getByRole('button', { name: 'Try again' }))
  await text.waitFor({ state: 'detached' })
  expect(await legend.isVisible()).toBe(true)
})
