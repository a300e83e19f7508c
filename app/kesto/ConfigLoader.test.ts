import './testPage'
import config from 'corvane/config'
import { afterEach, beforeEach, expect, inject, test, vi } from 'vitest'
import type { AppConfig, WidgetElement } from './AppConfig'
import ConfigLoader, { type UrlParams } from './ConfigLoader'
import portalUtils from './portalUtils'
import AppVersionManager from './shared/AppVersionManager'
import { makeTestWidget } from './testWidgets.fixture'
import tokenUtils from './tokenUtils'
import enforcePortal from './utils/enforcePortal'

const portalUrl = `${inject('services')}/portal`
const { title } = document
const realFetch = globalThis.fetch

beforeEach(() => {
  for (const method of ['info', 'time', 'warn'] as const)
    vi.spyOn(console, method).mockImplementation(() => {})
})
afterEach(() => {
  document.title = title
  for (const box of document.querySelectorAll('.kesto-overlay')) box.remove()
  vi.restoreAllMocks()
})

function makeLoader(stored: unknown, urlParams: UrlParams = {}, headers = {}): ConfigLoader {
  const responseInit = { headers: { 'content-type': 'application/json', ...headers } }
  vi.spyOn(globalThis, 'fetch').mockImplementation((input, options) =>
    input === 'stored.json'
      ? Promise.resolve(
          new Response(typeof stored === 'string' ? stored : JSON.stringify(stored), responseInit),
        )
      : realFetch(input, options),
  )
  return new ConfigLoader({ config: 'stored.json', ...urlParams }, new AppVersionManager())
}

test.each([
  'http://other.example/c.json',
  '//other.example/c.json',
  '\\\\other.example/c.json',
  '/\\other.example/c.json',
  '\thttps:other.example/c.json',
  `${location.protocol}//${location.host}@other.example/c.json`,
  'data:application/json,{"map":{}}',
  URL.createObjectURL(new Blob(['{"map":{}}'])),
])('a configuration at %s is refused without a request', async (url) => {
  const loader = makeLoader({}, { config: url })
  await expect(loader.loadConfig()).rejects.toThrow('is on a server that')
  expect(fetch).not.toHaveBeenCalled()
})

test('a configuration can be loaded from a server that the deployment allows', async () => {
  const config = 'https://named.example/c.json'
  const loader = makeLoader({}, { config })
  const fetchSpy = vi.mocked(fetch).mockResolvedValue(Response.json({ map: { itemId: 'a' } }))
  kestoConfig.configOrigins = ['https://named.example']
  await loader._tryLoadConfig().finally(() => delete kestoConfig.configOrigins)
  expect(fetchSpy).toHaveBeenCalledWith(config, expect.objectContaining({ mode: 'cors' }))
})

test.each([
  { 'content-type': 'text/plain' },
  { 'content-type': 'application/octet-stream' },
  { 'content-type': 'audio/json' },
  { 'content-disposition': 'attachment; filename=c.json' },
])("a file that a visitor uploaded isn't accepted as a configuration: %j", async (headers) => {
  const loader = makeLoader({ map: { itemId: 'a' } }, {}, headers)
  await expect(loader.loadConfig()).rejects.toThrow("isn't an application configuration")
})

test("an attachment from a service isn't accepted as a configuration, whatever its type", async () => {
  const loader = makeLoader({}, { config: 'demo/server/rest/s%65rvices/Any/FeatureServer/0/1/attachments/2' })
  vi.mocked(fetch).mockResolvedValue(Response.json({ map: { itemId: 'a' } }))
  await expect(loader.loadConfig()).rejects.toThrow("isn't an application configuration")
})

test.each(['portal/sharing/rest/content/items/any/data', 'portal/%53haring/rest/content/items/any/data'])(
  'an item at %s can change neither the portal that users sign in to nor the proxy',
  async (file) => {
    const other = 'http://other.example'
    const httpProxy = { useProxy: true, url: '/proxy', rules: [{ urlPrefix: portalUrl, proxyUrl: other }] }
    const loader = makeLoader({}, { config: file })
    const item = { portalUrl: `${other}/portal`, map: { itemId: 'a' }, httpProxy }
    vi.mocked(fetch).mockResolvedValue(Response.json(item))
    const loaded = await loader._tryLoadConfig()
    expect(loaded).toEqual({
      portalUrl: `${location.origin}/portal`,
      map: { itemId: 'a', portalUrl: `${other}/portal` },
    })
  },
)

test.each([
  'http://other.example/p',
  '//other.example/p',
  '/\\other.example/p',
  '/\t/other.example/p',
  '\n//other.example/p',
  'https:other.example/p',
  'http://[',
])("a configuration can't send requests through the proxy %j", (proxy) => {
  for (const httpProxy of [{ url: proxy }, { rules: [{ urlPrefix: portalUrl, proxyUrl: proxy }] }])
    expect(enforcePortal({ httpProxy } as AppConfig, portalUrl)).toEqual({ portalUrl })
})

test("opening a configuration doesn't create a scene in the portal", async () => {
  const createScene = vi.spyOn(portalUtils, 'getDefaultWebScene').mockResolvedValue('scene')
  await makeLoader({ portalUrl, map: { '3D': true } }).loadConfig()
  expect(createScene).not.toHaveBeenCalled()
})

test('the error for a damaged configuration includes the line number', async () => {
  await expect(makeLoader('{\n  "map": {},\n  "title" "Mine"\n}').loadConfig()).rejects.toThrow('line 3 ')
})

test("a configuration without a web map gets the portal's default one, even if the portal is slow", async () => {
  const stored = { title: 'Mine', portalUrl: `${inject('services')}/switch/late:300/portal`, map: {} }
  const loader = makeLoader(stored, { scale: 'near', level: '7', zoom: '3' })
  const loaded = await loader.loadConfig()
  expect(loaded.map).toMatchObject({ itemId: expect.stringMatching(/\w/), mapOptions: { zoom: 7 } })
  expect(loaded.map.mapOptions).not.toHaveProperty('scale')
  expect(loaded).toMatchObject({ pfbVersion: '2.0', keepAppState: true })
  expect(loader.rawAppConfig).toEqual(stored)
  expect(document.title).toBe('Mine')
  expect(tokenUtils.getPortalUrl()).toBe(stored.portalUrl)
})

test.each(['error:500', 'status:503', 'html', 'cut'])(
  'loading fails if the portal responds with %s',
  async (failure) => {
    const loader = makeLoader({
      portalUrl: `${inject('services')}/switch/${failure}/portal`,
      map: { itemId: 'a' },
    })
    await expect(loader.loadConfig()).rejects.toThrow("can't be reached")
  },
)

test('if the URL also specifies an item, neither a sign-in nor a default map is requested', async () => {
  const webTierSpy = vi.spyOn(tokenUtils, 'isWebTierPortal')
  const loaded = await makeLoader({ portalUrl, isWebTier: true, map: {} }, { id: 'x' }).loadConfig()
  expect([loaded.map.itemId, webTierSpy.mock.calls.length]).toEqual([undefined, 0])
})

test.each([
  ['in a portal', true],
  ['outside a portal', false],
])(
  'an application from a template shows the map and title that its user selected; it runs %s',
  async (_, isRunInPortal) => {
    const other = 'http://other.example/portal'
    const map = { itemId: 'a', portalUrl, mapOptions: { zoom: 3 } }
    const application = { portalUrl: other, title: 'Template', map }
    const values = { webmap: 'world-cities', app_title: 'Chosen', app_portalUrl: other }
    const items: Record<string, object> = {
      mine: { source: 'template', values, ...(isRunInPortal ? {} : { appConfig: application }) },
      template: { appId: 'application' },
      application,
    }
    const portal = portalUtils.getPortal(portalUrl)!
    vi.spyOn(portal, 'getItemData').mockImplementation(async (id) => structuredClone(items[id]) as never)
    appInfo.isRunInPortal = isRunInPortal
    const loaded = await makeLoader({ portalUrl, map: {} }, { appid: 'mine' })
      .loadConfig()
      .finally(() => (appInfo.isRunInPortal = false))
    expect(loaded).toMatchObject({ title: 'Chosen', map: { itemId: 'world-cities' }, isTemplateApp: true })
    // The stored application can't change the portal that users sign in to.
    expect(loaded.portalUrl).toBe(portalUrl)
    expect(loaded).toMatchObject({ templateConfig: items['template'], pfbVersion: '2.0' })
    expect(loaded.map.mapOptions).toEqual({})
  },
)

test('another web map opens with its own view instead of the configured one', () => {
  const stored = { map: { itemId: 'a', mapOptions: { zoom: 3, lods: [] } } } as unknown as AppConfig
  makeLoader(stored, { itemid: 'a' })._processUrlParams(stored)
  expect(stored.map.mapOptions).toEqual({ zoom: 3, lods: [] })
  makeLoader(stored, { itemid: 'b', webmap: 'c', scale: '5000' })._processUrlParams(stored)
  expect(stored.map).toMatchObject({ itemId: 'b', mapOptions: { scale: 5000 } })
})

test("placeholders for the map's title are replaced with plain text in the application's titles, but not in its widgets", async () => {
  const config = { url: 'https://other.example/?${map.title}' }
  const widgetPool = { widgets: [{ uri: 'widgets/About/Widget', config }] }
  const stored = { title: '${map.title}', subtitle: 'Of ${map.snippet}', portalUrl, map: {}, widgetPool }
  const loaded = await makeLoader(stored, { itemid: 'demonstration' }).loadConfig()
  expect([loaded.title, document.title]).toEqual(['City Map', 'City Map'])
  expect(loaded.widgetPool!.widgets![0]!.config).toEqual(config)
  expect((await makeLoader(stored, { itemid: 'nowhere' }).loadConfig()).title).toBe('')

  const [title, snippet] = ['Parks & &lt;a href="/"&gt;roads&lt;/a&gt;', '<b>lakes</b>']
  const getItemById = async () => ({ title, snippet }) as never
  vi.spyOn(portalUtils.getPortal(portalUrl)!, 'getItemById').mockImplementation(getItemById)
  const strange = await makeLoader(stored, { itemid: 'strange' }).loadConfig()
  const expected = [
    'Parks &amp; &amp;lt;a href="/"&amp;gt;roads&amp;lt;/a&amp;gt;',
    'Of &lt;b&gt;lakes&lt;/b&gt;',
  ]
  expect([strange.title, strange.subtitle]).toEqual(expected)
  expect(document.title).toBe(title)
})

test.each([
  [[], false],
  ['text', false],
  [{ title: 'No map' }, false],
  [{ map: {}, widgetPool: { widgets: {} } }, false],
  [{ map: {}, widgetOnScreen: { groups: [{ widgets: [null] }] } }, false],
  [{ map: {}, theme: 'Blue' }, false],
  [{ map: {}, widgetOnScreen: { widgets: [{}] } }, true],
])('%j is a valid configuration: %s', (stored, isValid) => {
  expect(makeLoader({}).checkConfig(stored) === undefined).toBe(isValid)
})

test('a configuration from a newer version opens with a message to the user', async () => {
  const loaded = await makeLoader({ pfbVersion: '9.1', portalUrl, map: { itemId: 'a' } }).loadConfig()
  expect(loaded.pfbVersion).toBe('9.1')
  expect(document.querySelector('.kesto-message')?.textContent).toContain('newer version (9.1)')
})

test('every element gets a unique ID and keeps it', () => {
  const ids = [undefined, 'a', 'a', 'map', '_1']
  const widgets = ids.map((id) => ({ id, uri: 'widgets/Trial/Widget' }))
  const stored = { map: {}, widgetOnScreen: { widgets }, widgetPool: {} } as AppConfig
  makeLoader({}).addNeedValues(stored)
  const assignedIds = stored.widgetOnScreen.widgets!.map(({ id }) => id)
  expect([assignedIds[1], assignedIds[4], new Set(assignedIds).size]).toEqual(['a', '_1', 5])
  expect(assignedIds).not.toContain('map')
  makeLoader({}).addNeedValues(stored)
  expect(stored.widgetOnScreen.widgets!.map(({ id }) => id)).toEqual(assignedIds)
  expect(stored.widgetOnScreen.widgets![0]).toMatchObject({ amdFolder: 'widgets/Trial/', name: 'Trial' })
})

test("a widget without a manifest doesn't stop the application from loading, and its settings keep their version", async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const missing: WidgetElement = { id: 'b', uri: 'widgets/Missing/Widget', version: '1.1', config: { a: 1 } }
  const widgets = [makeTestWidget('a', { version: '0.9' }), missing]
  const loaded = await makeLoader({ portalUrl, map: { itemId: 'a' }, widgetPool: { widgets } }).loadConfig()
  expect(loaded.widgetPool.widgets).toMatchObject([{ version: '1.0' }, { version: '1.1', config: { a: 1 } }])
  expect(loaded).not.toHaveProperty('isUpgraded')
})

test("portal URLs change to the page's scheme, even if they are only paths", () => {
  const stored = { portalUrl: '/portal', map: { portalUrl: '/portal/' } } as AppConfig
  makeLoader({})._changePortalUrlProtocol(stored, 'https')
  const expected = `https://${location.host}/portal`
  expect([stored.portalUrl, stored.map.portalUrl]).toEqual([expected, expected])
})

test("each configuration replaces the previous one's proxy settings", () => {
  const { io } = config.defaults
  const apply = (httpProxy: AppConfig['httpProxy']) => makeLoader({}).processProxy({ httpProxy } as AppConfig)
  apply({
    useProxy: true,
    alwaysUseProxy: true,
    url: '/proxy',
    rules: [{ urlPrefix: 'http://a/', proxyUrl: '/b' }],
  })
  expect([io.alwaysUseProxy, io.proxyUrl, io.proxyRules.length]).toEqual([true, '/proxy', 1])
  apply({ alwaysUseProxy: true, url: '/proxy' })
  expect([io.alwaysUseProxy, io.proxyUrl, io.proxyRules.length]).toEqual([false, '', 0])
})

test("a token is removed from the page's URL once it has signed in its user", async () => {
  const originalUrl = location.href
  history.replaceState(history.state, '', '?a=1%20b&token=secret&c#d')
  try {
    const loader = makeLoader({ map: { itemId: 'a' } }, { token: 'secret' })
    const register = vi.spyOn(tokenUtils, 'registerToken').mockRejectedValue(new Error('Unknown.'))
    await expect(loader._tryLoadConfig()).rejects.toThrow('Unknown.')
    expect(location.search).toContain('secret')
    register.mockResolvedValue()
    await loader._tryLoadConfig()
    expect(location.search + location.hash).toBe('?a=1%20b&c#d')
  } finally {
    history.replaceState(history.state, '', originalUrl)
  }
})
