import type { Page, Route } from 'playwright-core'
import { expect, inject, test } from 'vitest'
import { openApplication, phone, runInPage } from './openPage'
import town from './town'

const icon = (name: string) => `.kesto-widget-onscreen-icon[data-widget-name="${name}"]`
/** This icon is in the header of the default application. */
const tool = '.icon-node[title="Layer List"]'
const panel = (id: string) => `#${id}_panel`

/** An application with one widget that opens at the start, and others that don't. */
function configWith(overrides: object = {}, widgets: object[] = []) {
  return {
    ...town,
    title: 'Trial',
    theme: { name: 'BillboardTheme', styles: ['blue'] },
    widgetOnScreen: {
      widgets: [
        {
          id: 'demo',
          uri: 'widgets/samplewidgets/Demo/Widget',
          position: { left: 7, top: 7 },
          openAtStart: true,
        },
        {
          id: 'a',
          uri: 'widgets/samplewidgets/WidgetCommunication/WidgetA/Widget',
          position: { left: 52, top: 7 },
        },
        {
          id: 'b',
          uri: 'widgets/samplewidgets/WidgetCommunication/WidgetB/Widget',
          position: { left: 97, top: 7 },
        },
        ...widgets,
      ],
    },
    widgetPool: {},
    ...overrides,
  }
}

test('the page shows what the configuration specifies, and each panel replaces the one before', async () => {
  const { page, errors } = await openApplication('', { config: configWith() })
  await page.waitForSelector(`${panel('demo')} >> text=map id:map`)
  expect(await page.title()).toBe('Trial')
  await page.click(icon('WidgetA'))
  await page.waitForSelector(`${panel('a')} >> text=Publish Data With History`)
  expect(await page.isVisible(panel('demo'))).toBe(false)
  expect(await page.getAttribute(icon('Demo'), 'aria-pressed')).toBe('false')

  // Data that was published before the other widget existed still reaches it.
  await page.click('text=Publish Data With History')
  await page.click('text=Load Widget B')
  await page.waitForSelector(`${panel('b')} >> text=0:I am widget A.`)
  await page.click(`${panel('b')} .close-btn`)
  expect(await page.isVisible(panel('b'))).toBe(false)
  expect(await page.getAttribute(icon('WidgetB'), 'aria-pressed')).toBe('false')
  expect(errors).toEqual([])
})

test('a panel stays where it was dragged, and can be enlarged, but not made smaller than it was at first', async () => {
  const { page } = await openApplication('', { config: configWith() })
  await page.waitForSelector(`${panel('demo')} >> text=map id:map`)
  const boxOf = async () => (await page.locator(panel('demo')).boundingBox())!
  const before = await boxOf()
  await page.mouse.move(before.x + 100, before.y + 15)
  await page.mouse.down()
  await page.mouse.move(before.x + 400, before.y + 115, { steps: 5 })
  await page.mouse.up()
  const moved = await boxOf()
  expect([moved.x, moved.y]).toEqual([before.x + 300, before.y + 100])

  const corner = { x: moved.x + moved.width - 6, y: moved.y + moved.height - 6 }
  for (const step of [80, -300]) {
    await page.mouse.move(corner.x + Math.max(0, -step - 220), corner.y + Math.max(0, -step - 220))
    await page.mouse.down()
    await page.mouse.move(corner.x + step, corner.y + step, { steps: 5 })
    await page.mouse.up()
    const { width, height } = await boxOf()
    expect([width, height]).toEqual(step > 0 ? [480, 490] : [400, 410])
  }
  await page.setViewportSize({ width: 1100, height: 700 })
  expect(await boxOf()).toMatchObject({ x: moved.x, y: moved.y })
})

test('on a phone, a panel docks, folds, and fills the page, and it floats again when the window grows', async () => {
  const { page } = await openApplication('?locale=ar', { config: configWith(), ...phone })
  await page.waitForSelector(`${panel('demo')} >> text=map id:map`)
  expect(await page.getAttribute('html', 'dir')).toBe('rtl')
  const boxOf = () => page.locator(panel('demo')).boundingBox()
  expect(await boxOf()).toEqual({ x: 0, y: 390, width: 390, height: 390 })
  await page.tap(`${panel('demo')} .max-btn`)
  expect(await boxOf()).toEqual({ x: 0, y: 0, width: 390, height: 780 })
  await page.tap(`${panel('demo')} .max-btn`)
  await page.tap(`${panel('demo')} .foldable-btn`)
  expect(await boxOf()).toEqual({ x: 0, y: 745, width: 390, height: 35 })
  await page.setViewportSize({ width: 1200, height: 800 })
  await expect.poll(boxOf).toMatchObject({ width: 400, height: 410 })
  expect(await page.isVisible(`${panel('demo')} .foldable-btn`)).toBe(false)
})

test.each([
  ['is truncated', '{"map": {"item', 'is damaged'],
  ['is a list', [], "This isn't an application configuration"],
  [
    'specifies a portal that doesn’t exist',
    configWith({ portalUrl: '/nowhere' }),
    "/nowhere can't be reached",
  ],
  [
    'specifies a map that doesn’t exist',
    configWith({ map: { itemId: 'nothing' } }),
    'The map "nothing" can\'t be opened',
  ],
])('the user is told what is wrong with a configuration that %s', async (_, config, message) => {
  const { page } = await openApplication('', { config })
  await page.getByRole('alert').getByText(message).waitFor()
  expect(await page.getByRole('button', { name: 'Try again' }).count()).toBe(1)
})

test('a configuration of a newer version opens, with a message to the user', async () => {
  const { page, errors } = await openApplication('', { config: configWith({ pfbVersion: '9.1' }) })
  await page.waitForSelector('.kesto-message >> text=newer version (9.1)')
  await page.keyboard.press('Enter')
  await page.waitForSelector(`${panel('demo')} >> text=map id:map`)
  expect(errors).toEqual([])
})

test.each(['config.json', 'manifest.json', 'nls/strings.json'])(
  'a %s that never arrives delays only its own widget',
  async (file) => {
    const { page } = await openApplication('', {
      config: configWith({}, [
        { id: 'bar', uri: 'widgets/Scalebar/Widget', position: { left: 9, bottom: 9 } },
      ]),
      failingRequests: [new RegExp(`widgets/Scalebar/${file}`), 'silence'],
    })
    await page.waitForSelector(`${panel('demo')} >> text=map id:map`)
    await page.waitForSelector('.kesto-loading-shelter', { state: 'hidden', timeout: 40_000 })
    await page.click(icon('WidgetA'))
    await page.waitForSelector(`${panel('a')} >> text=Publish Data With History`)
  },
)

test('a widget that failed to load appears when the user tries again, however slow the connection is', async () => {
  let isBroken = true
  const { page } = await openApplication('', {
    config: configWith({}, [{ id: 'bar', uri: 'widgets/Scalebar/Widget', position: { left: 9, bottom: 9 } }]),
    serve: (page) =>
      page.route(/widgets\/Scalebar\/config.json/, (route) => (isBroken ? route.abort() : route.continue())),
  })
  const retryButton = page.getByRole('button', { name: 'Try again' })
  await retryButton.waitFor()
  isBroken = false
  let respond = (route: Route) => route.fulfill({ status: 502, body: 'Bad gateway' })
  await page.route(
    ({ pathname }) => pathname === '/',
    (route) => respond(route),
  )
  // An error message from a proxy doesn't count as a connection.
  await Promise.all([page.waitForResponse((response) => response.status() === 502), retryButton.click()])
  await expect.poll(() => retryButton.isEnabled()).toBe(true)
  respond = async (route) => {
    await page.waitForTimeout(4500)
    await route.continue()
  }
  await retryButton.click()
  await page.locator('.corvaneScalebarLine').waitFor()
})

test('a configuration without a portal and a map shows the default map', async () => {
  const { page } = await openApplication('?config=configs/short.json', {
    files: { 'configs/short.json': '{"map": {}}' },
  })
  await page.waitForFunction(() => (globalThis as { _viewerMap?: { loaded: boolean } })._viewerMap?.loaded)
})

test("a page on another host can show the application in a frame, even in the builder's mode", async () => {
  const { page } = await openApplication()
  const url = page.url()
  await page.goto(`${url.replace('localhost', '127.0.0.1')}config.json`)
  for (const [query, selector] of [
    ['', tool],
    ['?mode=config', '#main-page'],
  ]) {
    await page.evaluate((src) => {
      const frame = Object.assign(document.createElement('iframe'), { src, width: '900', height: '600' })
      document.body.replaceChildren(frame)
    }, url + query)
    await page.frameLocator('iframe').locator(selector!).waitFor()
  }
})

test('a browser without a required feature shows a notice, and nothing else is loaded', async () => {
  const { page, requestedUrls } = await openApplication('', {
    initScript: () => Reflect.deleteProperty(AbortSignal, 'any'),
  })
  await page.waitForSelector('text=Your browser is currently not supported.')
  expect(await page.isVisible('#loading-gif')).toBe(false)
  await page.waitForTimeout(300)
  expect(requestedUrls.filter((url) => /config\.json|\/portal\//.test(url))).toEqual([])
})

test('errors in a configuration are reported, and the rest of the page works', async () => {
  const broken = [
    { id: 'gone', uri: 'widgets/Gone/Widget', label: 'Gone', inPanel: true, position: { left: 142, top: 7 } },
    {
      id: 'evil',
      uri: 'https://example.com/Widget',
      label: '<img src=x onerror=alert(1)>',
      inPanel: true,
      position: { left: 187, top: 7 },
    },
  ]
  const noPanel = {
    label: 'Plain',
    panel: { uri: 'themes/None/panels/No/Panel' },
    position: { left: 232, top: 7 },
  }
  const more = [
    { id: 'bare', uri: 'widgets/Bare/Widget', label: 'Bare', position: { left: 7, top: 97 } },
    { ...broken[0], id: 'plain', ...noPanel },
  ]
  const { page } = await openApplication('', {
    config: configWith({ theme: { name: 'NoTheme' } }, [...broken, ...more]),
  })
  const dismiss = async (message: string) => {
    await page.waitForSelector(`.kesto-message >> text=${message}`)
    await page.locator('.kesto-message', { hasText: message }).getByRole('button', { name: 'OK' }).click()
  }
  // A single message lists all errors.
  await page.waitForSelector('.kesto-message >> text=widgets/Bare/Widget')
  await dismiss('The theme "NoTheme" can\'t be loaded.')
  await page.waitForSelector(`${panel('demo')} >> text=map id:map`)
  await page.click(icon('Gone') + '[title="Plain"]')
  await dismiss('The panel "Plain" can\'t be opened.')
  expect(await page.getAttribute('[title="Plain"]', 'aria-pressed')).toBe('false')
  for (const { label, uri } of broken) {
    await page.click(`.kesto-widget-onscreen-icon[title="${label}"]`)
    await dismiss(`load widget resouce error: ${uri}`)
    await page.waitForSelector(".kesto-widget-failure:visible >> text=This widget can't be loaded.")
  }
  expect(await page.locator('img[src="x"]').count()).toBe(0)
  await page.click(icon('WidgetA'))
  await page.waitForSelector(`${panel('a')} >> text=Publish Data With History`)
})

test('a configuration of the first version is upgraded when it opens', async () => {
  const old = configWith({ pfbVersion: undefined })
  const { page } = await openApplication('', { config: old })
  await page.waitForSelector(`${panel('demo')} >> text=map id:map`)
  const config = await runInPage<{ keepAppState: boolean; loadingPage: object }>(
    page,
    `const { default: ConfigManager } = await import('kesto/ConfigManager')
     return ConfigManager.getInstance().getAppConfig().getCleanConfig()`,
  )
  expect(config).toMatchObject({
    pfbVersion: '2.0',
    keepAppState: true,
    loadingPage: { backgroundColor: '#508dca' },
  })
})

test('widgets in the pool load no code until they are opened, and no file is requested twice', async () => {
  const pool = Array.from({ length: 20 }, (_, i) => ({
    id: `p${i}`,
    uri: 'widgets/samplewidgets/Simple/Widget',
    label: `${i}`,
  }))
  const config = configWith({ widgetOnScreen: {}, widgetPool: { widgets: pool } })
  const requestedFiles: string[] = []
  // Late modules are fetched first, and then imported from the browser's cache. These requests differ in type.
  const serve = async (page: Page) =>
    page.on('request', (request) => requestedFiles.push(`${request.resourceType()} ${request.url()}`))
  const { page } = await openApplication('', { config, serve })
  await page.waitForFunction('globalThis._viewerMap?.loaded')
  const files = requestedFiles.filter(
    (file) => file.includes(` ${inject('services')}`) && !/\/(server|portal|demo)\//.test(file),
  )
  expect(files.filter((file, index) => files.indexOf(file) !== index)).toEqual([])
  expect(files.filter((file) => /Widget-|samplewidgets.*\.(js|css|html)$/.test(file))).toEqual([])
})

test('a deployment can run its own code before and after the start', async () => {
  const state = `[!!document.getElementById('map'), document.querySelectorAll('.kesto-widget-onscreen-icon').length]`
  const files = {
    'dynamic-modules/preload.js': `await new Promise((done) => setTimeout(done, 300)); globalThis.before = ${state}`,
    'dynamic-modules/postload.js': `globalThis.after = ${state}`,
  }
  const { page } = await openApplication('', { config: configWith(), files })
  await page.waitForFunction('globalThis.after')
  expect(await runInPage(page, 'return [before, after]')).toEqual([
    [false, 0],
    [true, 3],
  ])
})

const item = '/portal/sharing/rest/content/items/mapping-application/data?f=json'

test.each([
  ['by its ID', 'portal/apps/panelview/?id=mapping-application'],
  ['by the URL of its data', `?config=${encodeURIComponent(item)}`],
])(
  "the portal's application item, specified %s, opens the same application as the file",
  async (_, query) => {
    const { page, errors } = await openApplication(query)
    await page.waitForSelector(tool)
    await page.waitForFunction('globalThis._viewerMap?.loaded')
    expect(errors).toEqual([])
  },
)

test('the sign-in page opens in a separate window, and widgets are notified when the user has signed in', async () => {
  const { page } = await openApplication('', { config: configWith({ appId: 'mapping-application' }) })
  await page.waitForSelector(`${panel('demo')} >> text=map id:map`)
  const signInLogged = page.waitForEvent('console', (message) => message.text() === 'onSignIn')
  const opened = page.waitForEvent('popup')
  const done = runInPage<string>(
    page,
    `const { default: tokenUtils } = await import('kesto/tokenUtils')
     const credential = await tokenUtils.signInPortal('/portal', 'mapping-application')
     return credential.userId`,
  )
  const signIn = await opened
  const { username, password } = inject('accounts').publisher
  await signIn.fill('input[name="username"]', username)
  await signIn.fill('input[name="password"]', password)
  await signIn.keyboard.press('Enter')
  expect(await done).toBe(username)
  await signInLogged

  // An expired token is replaced. The portal still knows the user.
  const reopened = page.waitForEvent('popup')
  const newRequest = runInPage<string>(
    page,
    `const { default: tokenUtils } = await import('kesto/tokenUtils')
     const { default: request } = await import('corvane/request')
     tokenUtils.getPortalCredential('/portal').token = 'run out'
     const { username } = await request({ url: '/portal/sharing/rest/community/self', content: { f: 'json' } })
     return username`,
  )
  await (await reopened).click('text="Continue"')
  expect(await newRequest).toBe(username)
})
