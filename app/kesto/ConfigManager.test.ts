import topic from 'toolkit/topic'
import { beforeEach, expect, test, vi } from 'vitest'
import type { AppConfig, GroupElement, LiveAppConfig, WidgetElement } from './AppConfig'
import ConfigManager, { type SelectedTheme } from './ConfigManager'
import freshPage from './testPage'
import { makeTestWidget } from './testWidgets.fixture'

const manager = ConfigManager.getInstance({ mode: 'config' })
const published: { reason: string; config: LiveAppConfig }[] = []
topic.subscribe('appConfigLoaded', (config) => published.push({ reason: 'loaded', config }))
topic.subscribe('appConfigChanged', (config, reason) => published.push({ reason, config }))

const send = (name: string, data: unknown) => topic.publish(`builder/${name}`, data)
const ids = (elements: { id: string }[] = []) => elements.map(({ id }) => id)

/**
 * A configuration as the builder's host sends it: with complete elements, but nothing that a running application adds.
 */
function makeConfig(): AppConfig {
  const widget = (id: string, overrides: Partial<WidgetElement> = {}) => ({
    ...makeTestWidget(id, { gid: undefined, ...overrides }),
    label: id,
  })
  return {
    title: 'Mine',
    portalUrl: 'https://example.com/portal',
    theme: { name: 'Old', styles: ['blue'] },
    map: { itemId: 'a', mapOptions: { zoom: 3 } },
    widgetOnScreen: {
      widgets: [widget('screen', { position: { left: 7, top: 7 } }), { id: 'slot' } as WidgetElement],
    },
    widgetPool: {
      widgets: [widget('a'), widget('b', { visible: false })],
      groups: [{ id: 'g', widgets: [widget('c')] } as GroupElement],
    },
    mobileLayout: { widgetOnScreen: { widgets: [{ position: { left: 1, bottom: 2 } }] } },
  }
}

beforeEach(() => {
  vi.spyOn(console, 'info').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  freshPage()
  send('setAppConfig', makeConfig())
  published.length = 0
})

test('in the builder, nothing is loaded, and each configuration that is sent replaces the previous one', () => {
  expect(manager.loadConfig()).toBeUndefined()
  send('setAppConfig', makeConfig())
  expect(published.map(({ reason }) => reason)).toEqual(['resetConfig'])
  expect(published[0]!.config.map.mapOptions).toEqual({})
  const [first, second] = [manager.getAppConfig(), manager.getAppConfig()]
  first.widgetPool.widgets![0]!.label = 'changed'
  expect(second.widgetPool.widgets![0]!.label).toBe('a')
})

test('elements know their group and order, and the clean copy contains only what is stored', () => {
  const live = manager.getAppConfig()
  expect(live.getConfigElementById('c')).toMatchObject({
    gid: 'g',
    isOnScreen: false,
    visible: true,
    index: 0,
  })
  expect(live.getConfigElementById('g')).toMatchObject({ gid: 'g', label: 'c', index: 2 })
  expect(live.getConfigElementById('map')).toBe(live.map)
  const clean = live.getCleanConfig()
  expect(clean.widgetPool.widgets).toEqual([
    { id: 'a', uri: 'widgets/Trial/Widget', name: 'Trial', label: 'a', version: '1.0', config: {}, index: 0 },
    expect.objectContaining({ id: 'b', visible: false }),
  ])
  expect(clean).not.toHaveProperty('getCleanConfig')
  expect(clean).not.toHaveProperty('mode')
})

test("a panel always shares its icon's position, in every copy and after every change", () => {
  const screen = () => manager.getAppConfig().getConfigElementById('screen') as WidgetElement
  const element = screen()
  element.position!.left = 300
  expect(element.panel!.position!.left).toBe(300)
  send('widgetChanged', { ...screen(), position: { left: 20, top: 30, relativeTo: 'map' } })
  expect(screen().panel!.position).toEqual({ left: 20, top: 30, relativeTo: 'map' })
  send('layoutChanged', { widgetOnScreen: { widgets: [{ position: { right: 9, top: 9 } }] } })
  expect(screen().panel!.position).toEqual({ right: 9, top: 9, relativeTo: 'map' })
})

test('panels of the pool get their position from the layout', () => {
  send('layoutChanged', { widgetPool: { panel: { position: { right: 5, width: 360 } } } })
  const { getConfigElementById } = manager.getAppConfig()
  const positions = ['a', 'g', 'c'].map((id) => (getConfigElementById(id) as WidgetElement).panel?.position)
  expect(positions).toEqual(Array(3).fill({ right: 5, width: 360, relativeTo: 'map' }))
})

test('phones use the mobile layout, and the stored configuration keeps the desktop positions', () => {
  const layout = freshPage({ width: 390, height: 780 })
  window.dispatchEvent(new Event('resize'))
  expect(published.map(({ reason }) => reason)).toEqual(['layoutChange'])
  expect(document.documentElement.classList).toContain('kesto-ismobile')
  const phone = published[0]!.config
  const positionIn = (config: AppConfig) => config.widgetOnScreen.widgets![0]!.position
  expect([positionIn(phone), positionIn(phone.getCleanConfig())]).toMatchObject([
    { left: 1, bottom: 2 },
    { left: 7, top: 7 },
  ])
  layout.style.width = '1000px'
  window.dispatchEvent(new Event('resize'))
  expect(positionIn(published[1]!.config)).toMatchObject({ left: 7, top: 7 })
})

test('only one entry of the pool opens at the start', () => {
  const getOpenIds = () => {
    const { widgets = [], groups = [] } = manager.getAppConfig().widgetPool
    return ids([...widgets, ...groups].filter((entry) => entry.openAtStart))
  }
  const found = ['a', 'g', 'g', 'b'].map((id) => {
    send('openAtStartChange', { id, isOnScreen: false })
    return getOpenIds()
  })
  expect(found).toEqual([['a'], ['g'], [], ['b']])
})

test("changing one controller's part of the pool doesn't affect the other controllers", () => {
  const { widgets } = manager.appConfig!.widgetOnScreen
  widgets!.push(makeTestWidget('bar', { controlledWidgets: ['a'], controlledGroups: [] }))
  vi.spyOn(manager.widgetManager, 'getControllerWidgets').mockReturnValue([{}, {}] as never)
  send('widgetPoolChanged', { controllerId: 'bar', widgets: [makeTestWidget('new')], groups: [] })
  const { widgetPool, getConfigElementById } = manager.getAppConfig()
  expect([ids(widgetPool.widgets), ids(widgetPool.groups)]).toEqual([['b', 'new'], ['g']])
  expect(getConfigElementById('bar')).toMatchObject({ controlledWidgets: ['new'], controlledGroups: [] })
})

test('if there is only one controller, it gets all added widgets, even if it is still loading or already has a list', () => {
  const bar = makeTestWidget('bar')
  manager.appConfig!.widgetOnScreen.widgets!.push(bar)
  const getControllers = vi.spyOn(manager.widgetManager, 'getControllerWidgets').mockReturnValue([])
  const change = { controllerId: 'bar', widgets: [makeTestWidget('a'), makeTestWidget('new')], groups: [] }
  send('widgetPoolChanged', change)
  const getBar = () => manager.getAppConfig().getConfigElementById('bar')
  expect(getBar()).not.toHaveProperty('controlledWidgets')
  Object.assign(bar, { controlledWidgets: ['a'] })
  getControllers.mockReturnValue([{}] as never)
  send('widgetPoolChanged', change)
  expect(getBar()).toMatchObject({ controlledWidgets: ['a', 'new'] })
  // The builder sends the whole pool. Widgets that are already in it must not be added twice.
  Object.assign(bar, { controlledWidgets: ['a'] })
  getControllers.mockReturnValue([])
  send('widgetPoolChanged', change)
  expect(ids(manager.getAppConfig().widgetPool.widgets)).toEqual(['a', 'new'])
})

test('a change that arrives while a theme is loading is applied to the new configuration', async () => {
  const pool = { widgets: [makeTestWidget('own', { name: 'Own' })] }
  const theme: SelectedTheme = {
    getName: () => 'New',
    getVersion: () => '2.0',
    getStyles: () => [{ name: 'red' }, { name: 'green' }],
    getCurrentStyle: () => ({ name: 'green' }),
    getCurrentLayout: () => ({
      name: 'default',
      layoutConfig: {
        widgetOnScreen: { widgets: [{ ...makeTestWidget('header'), name: 'Single' }] },
        widgetPool: pool,
        map: { position: { top: 50 } },
      } as never,
    }),
  }
  const single = { ...makeTestWidget('single'), name: 'Single', supportMultiInstance: false }
  manager.appConfig!.widgetPool.widgets!.push(single)
  send('themeChanged', theme)
  send('appAttributeChanged', { title: 'Later' })
  expect(published).toEqual([])
  await expect.poll(() => published.length).toBe(2)
  const { config } = published[1]!
  expect(published.map(({ reason }) => reason)).toEqual(['themeChange', 'attributeChange'])
  expect(config).toMatchObject({
    title: 'Later',
    mode: 'config',
    theme: { name: 'New', styles: ['green', 'red'] },
    map: { itemId: 'a', position: { top: 50 } },
  })
  expect(ids(config.widgetPool.widgets)).toEqual(['a', 'b', 'own'])
  expect(config.getConfigElementById('own')).toMatchObject({ isPreconfiguredInTheme: true })
  expect(pool.widgets[0]).not.toHaveProperty('isPreconfiguredInTheme')
})
