import type { AppConfig, GroupElement, WidgetElement } from 'kesto/AppConfig'
import { expect, test } from 'vitest'
import restoreUrls from './restoreUrls'
import StoredConfig from './StoredConfig'

const tool = (name: string, overrides: object = {}) =>
  ({ uri: `widgets/${name}/Widget`, ...overrides }) as WidgetElement

const written: AppConfig = {
  title: 'Mine',
  theme: { name: 'Old' },
  map: { itemId: 'a' },
  widgetOnScreen: { widgets: [tool('Header', { visible: true, config: { a: 1 } })] },
  widgetPool: {
    widgets: [tool('First', { label: 'By hand', panel: { uri: 'mine' } }), tool('Second')],
    groups: [{ widgets: [tool('Third')] } as GroupElement],
  },
}

/** The configuration that the application derives from `written`. */
function derive(): AppConfig {
  const live = structuredClone(written)
  Object.assign(live, { portalUrl: 'http://here/portal', theme: { name: 'Old', styles: ['default'] } })
  Object.assign(live.map, { id: 'map', portalUrl: 'http://here/portal' })
  const { widgetOnScreen, widgetPool } = live
  const group = widgetPool.groups![0]!
  const all = [group, ...group.widgets, ...widgetPool.widgets!, ...widgetOnScreen.widgets!]
  for (const [index, element] of all.entries()) {
    Object.assign(element, { id: `_${index}`, name: 'Usual', version: '2.0' })
    delete element.visible
    delete element.panel
  }
  for (const [index, entry] of [...widgetPool.widgets!, group].entries()) entry.index = index
  return live
}

const save = (change: (live: AppConfig) => void) => {
  const live = derive()
  change(live)
  return new StoredConfig(written, derive(), written).save(live)
}

test('parts that were not changed are saved exactly as they were written', () => {
  expect(save(() => {})).toEqual(written)
  expect(save((live) => Object.assign(live, { title: 'Yours' }))).toEqual({ ...written, title: 'Yours' })
  const [header] = written.widgetOnScreen.widgets!
  const { widgetOnScreen } = save(({ widgetOnScreen: { widgets } }) => {
    widgets![0] = { ...widgets![0]!, config: { a: 2 } }
  })
  // Changed settings are saved with the version of their format.
  expect(widgetOnScreen.widgets).toEqual([{ ...header, config: { a: 2 }, version: '2.0' }])
})

test('a new order saves all indexes, and a reference to a tool saves its ID', () => {
  const moved = save(({ widgetPool: { widgets } }) => {
    ;[widgets![0]!.index, widgets![1]!.index] = [1, 0]
  })
  expect([...moved.widgetPool.widgets!, ...moved.widgetPool.groups!].map(({ index }) => index)).toEqual([
    1, 0, 2,
  ])
  const controlled = save(({ widgetOnScreen: { widgets } }) => {
    widgets![0]!.controlledWidgets = ['_3']
  })
  expect(controlled.widgetPool.widgets!.map(({ id }) => id)).toEqual([undefined, '_3'])
})

test('with another theme, tools lose the panels of the old one, and keep their labels wherever they are moved', () => {
  const { widgetPool, widgetOnScreen } = save((live) => {
    live.theme = { name: 'New' }
    live.widgetOnScreen.widgets = [live.widgetPool.widgets!.shift()!]
  })
  expect(widgetPool.widgets).toEqual([tool('Second', { index: 1 })])
  expect(widgetOnScreen.widgets).toEqual([tool('First', { label: 'By hand', index: 0 })])
})

test.each([
  ['/server/a', '/server/a'],
  ['images/a.png', 'images/a.png'],
  ['/new/b?c=d', undefined],
  ['http://elsewhere.example/a', 'http://elsewhere.example/a'],
  ['a/b or c/d', undefined],
])('a URL on this server is saved as it was written, or as a path: %s', (text, before) => {
  const { origin, host } = location
  const bases = [`${origin}/widgets/Mine/`, `${origin}/`]
  const fullUrl = before ? new URL(before, bases[0]).href : text.startsWith('/') ? origin + text : text
  expect(restoreUrls({ urls: [fullUrl] }, { icon: before }, bases)).toEqual({ urls: [text] })
  expect(restoreUrls({ url: `//${host}/x/y` }, {}, bases)).toEqual({ url: '/x/y' })
  // Without the server's name, these paths would lead to another server.
  for (const path of ['//other.example/a', '/\\other.example/a', '/\t/other.example/a'])
    expect(restoreUrls({ url: origin + path }, {}, bases)).toEqual({ url: origin + path })
  // If the author has written a URL with its server, it stays that way.
  const entered = { url: `${origin}/x` }
  expect(restoreUrls(entered, { taskUrl: `${origin}/x` }, bases)).toEqual(entered)
})

test('URLs of this server in descriptions, filters, and attributes are saved unchanged', () => {
  const plan = `${location.origin}/files/plan.pdf`
  const settings = {
    description: `${plan} is the plan`,
    filter: { expr: `OWNER = '${plan}'`, parts: [{ valueObj: { value: plan } }] },
    prototype: { attributes: { PHOTO_URL: plan } },
  }
  const before = { filter: { parts: [{ valueObj: { value: '/files/plan.pdf' } }] } }
  expect(restoreUrls(settings, before, [`${location.origin}/`])).toEqual(settings)
})
