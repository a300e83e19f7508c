import type CorvaneMap from 'corvane/map'
import takeClicks from 'corvane/map/takeClicks'
import registry from 'toolkit/registry'
import topic from 'toolkit/topic'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { AppConfig, LiveAppConfig } from './AppConfig'
import BaseWidget from './BaseWidget'
import DataManager from './DataManager'
import PanelManager from './PanelManager'
import PoolControllerMixin from './PoolControllerMixin'
import shared from './shared/utils'
import freshPage, { makeMapElement } from './testPage'
import { hookCalls, makeTestWidget, withTestPanel } from './testWidgets.fixture'

const panelManager = PanelManager.getInstance()
const { widgetManager: manager } = panelManager

beforeEach(() => {
  freshPage().append(makeMapElement())
  vi.spyOn(console, 'info').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  panelManager.destroyAllPanels()
  manager.destroyAllWidgets()
  hookCalls.length = 0
  vi.restoreAllMocks()
})

test('callers of `loadWidget` get the widget before its events are fired', async () => {
  const order: string[] = []
  const handles = [
    manager.on('widget-created', (widget) => order.push(`event ${widget.id}`)),
    topic.subscribe('widgetCreated', (widget: BaseWidget) => order.push(`topic ${widget.id}`)),
  ]
  const created = new Promise((resolve) => topic.subscribe('widgetCreated', resolve))
  const load = async () => {
    const widget = await manager.loadWidget(makeTestWidget('a'))
    order.push('asked')
    return widget
  }
  const [first, second] = await Promise.all([load(), load()])
  expect(first).toBe(second)
  await created
  expect(order).toEqual(['asked', 'asked', 'event a', 'topic a'])
  expect(await manager.loadWidget(makeTestWidget('a'))).toBe(first)
  for (const handle of handles) handle.remove()
})

test('a widget gets its texts, its configuration, and the properties of its element', async () => {
  const element = makeTestWidget('a', { config: { title: '${greeting}' }, openAtStart: true })
  const widget = manager.createWidget(element, BaseWidget, {
    config: element.config as Record<string, unknown>,
    i18n: { greeting: 'Hello' },
    template: '<p>${nls.greeting}, ${label}</p>',
  })
  expect(widget).toMatchObject({
    config: { title: 'Hello' },
    rawConfig: { title: '${greeting}' },
    openAtStart: true,
  })
  expect(widget.domNode.outerHTML).toBe('<p class="kesto-widget" id="a">Hello, Trial</p>')
})

test("a template in a widget's element isn't used, because anyone could have stored it", async () => {
  const element = { ...makeTestWidget('a'), templateString: '<form action="https://evil.example/"></form>' }
  const widget = await manager.loadWidget(element)
  expect(widget.domNode.tagName).toBe('DIV')
})

test('each change of state calls its hook once, and closing an active widget deactivates it first', async () => {
  const widget = await manager.loadWidget(makeTestWidget('a', { inPanel: false, position: { zIndex: 5 } }))
  const other = await manager.loadWidget(makeTestWidget('b', { inPanel: false }))
  manager.activateWidget(widget)
  expect([manager.activeWidget, widget.state]).toEqual([widget, 'closed'])
  manager.activeWidget = null
  for (const each of [widget, widget, other]) manager.openWidget(each)
  manager.activateWidget(widget)
  manager.activateWidget(widget)
  expect(widget.domNode.style.zIndex).toBe('101')
  manager.activateWidget(other)
  expect(widget.domNode.style.zIndex).toBe('5')
  manager.closeWidget('b')
  manager.closeWidget('b')
  manager.closeWidget('nobody')
  expect(hookCalls).toEqual([
    'a startup',
    'a onOpen',
    'b startup',
    'b onOpen',
    'a onActive',
    'a onDeActive',
    'b onActive',
    'b onDeActive',
    'b onClose',
  ])
  expect([manager.activeWidget, widget.state]).toEqual([null, 'opened'])
})

test('a widget next to its button gets the focus when opened by keyboard, and returns it when it closes', async () => {
  const button = document.body.appendChild(document.createElement('button'))
  const widget = await manager.loadWidget(makeTestWidget('a', { inPanel: false }))
  const fixed = await manager.loadWidget(makeTestWidget('b', { inPanel: false, isOnScreen: true }))
  document.body.append(widget.domNode, fixed.domNode)
  await userEvent.keyboard('{Tab}')
  button.focus()
  // A widget that is always on the screen may finish loading while the user does something else.
  manager.openWidget(fixed)
  expect(document.activeElement).toBe(button)
  manager.openWidget(widget)
  expect(document.activeElement).toBe(widget.domNode)
  manager.closeWidget(widget)
  expect(document.activeElement).toBe(button)
  button.remove()
})

test("a tool that receives the map's clicks stays active when the user clicks a widget outside panels", async () => {
  const infoWindow = { hide() {} }
  const map = { showInfoWindowOnClick: true, setInfoWindowOnClick() {}, infoWindow } as unknown as CorvaneMap
  manager.map = map
  const tool = await manager.loadWidget(makeTestWidget('a'))
  const other = await manager.loadWidget(makeTestWidget('b', { inPanel: false }))
  for (const each of [tool, other]) manager.openWidget(each)
  tool.domNode.click()
  const clicks = takeClicks(map, () => ({ remove() {} }))
  other.domNode.click()
  expect([manager.activeWidget, tool.state]).toEqual([tool, 'active'])
  clicks.remove()
  other.domNode.click()
  expect([manager.activeWidget, tool.state]).toEqual([other, 'opened'])
  manager.map = undefined
})

test("the builder's actions wait until their widget has opened", async () => {
  const sendAction = (elementId: string) =>
    topic.publish('builder/actionTriggered', { elementId, action: 'shine', data: 1 })
  sendAction('map')
  sendAction('a')
  expect(manager.missedActions).toEqual([{ id: 'a', action: { name: 'shine', data: 1 } }])
  const widget = await manager.loadWidget(makeTestWidget('a'))
  const onAction = vi.spyOn(widget, 'onAction')
  manager.openWidget(widget)
  sendAction('a')
  expect(onAction.mock.calls).toEqual([
    ['shine', 1],
    ['shine', 1],
  ])
  expect(manager.missedActions).toEqual([])
})

test('a missing configuration file is reported to the user', async () => {
  const element = makeTestWidget('a', { config: 'configs/nowhere/config_gone.json' })
  await expect(manager.loadWidget(element)).rejects.toThrow()
  expect(document.body.textContent).toContain(`load widget resouce error: ${element.uri}`)
})

test('destroying all widgets also cancels those that are still loading', async () => {
  const loading = manager.loadWidget(makeTestWidget('a'))
  manager.destroyAllWidgets()
  const [first, second] = await Promise.allSettled([loading, manager.loadWidget(makeTestWidget('a'))])
  expect(first.status).toBe('rejected')
  expect(second).toMatchObject({ status: 'fulfilled', value: { destroyed: false } })
})

/** A controller that opens its widgets with a delay, as some do. */
class Controller extends PoolControllerMixin(BaseWidget) {
  override setOpenedIds(ids: string[]): void {
    setTimeout(() => {
      // The test may have ended by then.
      for (const id of ids) this.panelManager.showPanel(this.getConfigById(id)!).catch(() => {})
    }, 30)
  }
}

function makeConfig(pool: AppConfig['widgetPool']): LiveAppConfig {
  const config = { map: {}, widgetOnScreen: {}, widgetPool: pool } as unknown as LiveAppConfig
  config.getConfigElementById = (id) => shared.getConfigElementById(config, id)
  return config
}

test('a widget of the pool opens through its controller, even if it is in a group', async () => {
  const group = { id: 'g', gid: 'g', index: 0, visible: true, widgets: [makeTestWidget('b', { gid: 'g' })] }
  const hidden = makeTestWidget('h', { index: 2, visible: false })
  manager.appConfig = makeConfig({
    widgets: [withTestPanel(makeTestWidget('a', { index: 1 })), hidden, makeTestWidget('c', { index: 3 })],
    groups: [withTestPanel(group)],
  })
  const element = makeTestWidget('bar', { isController: true, inPanel: false, controlledWidgets: ['h', 'a'] })
  const controller = manager.createWidget(element, Controller, {}) as Controller
  expect(controller.getAllConfigs().map(({ id }) => id)).toEqual(['g', 'a'])
  expect([
    controller.isControlled('h'),
    controller.isControlled('b'),
    controller.widgetIsControlled('b'),
  ]).toEqual([true, false, true])
  expect(controller.getConfigById('h')).toBeUndefined()

  const opened = await manager.triggerWidgetOpen('b')
  expect([opened.id, opened.state, opened.getPanel()?.id]).toEqual(['b', 'opened', 'g_panel'])
  expect(opened.domNode.isConnected).toBe(true)
  controller.panelManager.minimizePanel('g_panel')
  await manager.triggerWidgetOpen('b')
  expect(opened.getPanel()?.windowState).toBe('normal')
  await expect(manager.triggerWidgetOpen('h')).rejects.toThrow('"h"')
  await expect(manager.triggerWidgetOpen('nobody')).rejects.toThrow('"nobody"')
})

test('published data can be fetched later, with its history if the widget keeps one', async () => {
  const store = DataManager.getInstance()
  const [a, b] = [
    await manager.loadWidget(makeTestWidget('a')),
    await manager.loadWidget(makeTestWidget('b')),
  ]
  const received = vi.spyOn(b, 'onReceiveData')
  const missing = vi.spyOn(b, 'onNoData')
  a.publishData(1)
  a.publishData(2, true)
  a.publishData(3)
  b.fetchData('a')
  b.fetchData('b')
  b.fetchData('nobody')
  expect(received.mock.calls).toEqual([
    ['Trial', 'a', 1, false],
    ['Trial', 'a', 2, true],
    ['Trial', 'a', 3, false],
    ['Trial', 'a', 3, [2]],
  ])
  expect(missing.mock.calls).toEqual([
    ['Trial', 'b'],
    [undefined, 'nobody'],
  ])
  received.mockClear()
  b.listenWidgetIds = ['framework']
  topic.publish('publishData', 'framework', 'framework', { searchString: 'park' }, true)
  a.publishData(4)
  b.fetchData()
  expect(received.mock.calls.map(([, id, , history]) => [id, history])).toEqual([
    ['framework', true],
    ['framework', [{ searchString: 'park' }]],
  ])
  topic.publish('clearDataHistory', 'a')
  expect(store._dataStore['a']).toEqual({ current: 4, history: [] })
  topic.publish('clearAllData')
  expect(store._dataStore).toEqual({})
})

test('a configuration can only create widgets and panels, not other classes', async () => {
  const StrangerClass = vi.fn()
  const stranger = 'widgets/Stranger/Widget'
  registry.add({ [stranger]: async () => ({ default: StrangerClass }) })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const loading = manager.loadWidget(makeTestWidget('a', { uri: stranger }))
  await expect(loading).rejects.toThrow('is neither a widget nor a panel')
  const showing = panelManager.showPanel(makeTestWidget('b', { panel: { uri: stranger } }))
  await expect(showing).rejects.toThrow('is neither a widget nor a panel')
  expect(StrangerClass).not.toHaveBeenCalled()
})
