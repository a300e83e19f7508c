/*
 * Checks the life of panels and their widgets in a browser: the order of their hooks, focus,
 * activation, fades, groups and failed loads, and at the end the docking on a phone. The test
 * widgets and panels write each hook they run into the shared list hookCalls, which a test empties
 * before the step it is interested in. Panels and widgets come from one shared manager, so all of
 * them are destroyed after each test. Where a promise is deliberately not awaited, the test is
 * about what happens in between.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { GroupElement } from './AppConfig'
import PanelManager, { phonePosition } from './PanelManager'
import freshPage, { makeMapElement } from './testPage'
import { hookCalls, makeTestWidget, withTestPanel } from './testWidgets.fixture'

const manager = PanelManager.getInstance()
const { widgetManager } = manager
/** `loadWidget` resolves 50 ms after the widget was created. */
const waitForWidgets = () => new Promise((resolve) => setTimeout(resolve, 90))

beforeEach(() => {
  freshPage().append(makeMapElement())
  vi.spyOn(console, 'info').mockImplementation(() => {})
  // The test panel logs a warning because it has no theme with texts.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  manager.destroyAllPanels()
  widgetManager.destroyAllWidgets()
  // Empties the very array that the fixture writes to; an imported name can't be assigned a new
  // one.
  hookCalls.length = 0
  vi.restoreAllMocks()
})

/**
 * The promise of showPanel doesn't wait for the widgets, hence the extra delay. The duration is
 * that of the panel's fade, and 0 means none.
 */
async function show(id: string, duration = 0) {
  const panel = await manager.showPanel(withTestPanel(makeTestWidget(id), duration))
  await waitForWidgets()
  return panel
}

test('without an animation, every step has finished when the call returns', async () => {
  const panel = await show('a')
  // The panel is already active before its widget starts, because the widget arrives later.
  expect(hookCalls).toEqual([
    'a_panel startup',
    'a_panel onOpen',
    'a_panel onActive',
    'a startup',
    'a onOpen',
  ])
  hookCalls.length = 0
  // Not awaited, since without a fade the panel must already be closed when the next line runs.
  // Minimizing a closed panel opens it first, which is why the open hooks come before the minimize
  // hooks.
  void manager.closePanel(panel)
  manager.minimizePanel(panel)
  expect(hookCalls).toEqual([
    'a_panel onDeActive',
    'a_panel onClose',
    'a onClose',
    'a_panel onOpen',
    'a onOpen',
    'a_panel onActive',
    'a_panel onMinimize',
    'a onMinimize',
  ])
  expect([panel.state, panel.windowState, panel.getWidgetById('a')?.windowState]).toEqual([
    'active',
    'minimized',
    'minimized',
  ])
  hookCalls.length = 0
  // The panel is already active, so no hook runs, although it is minimized.
  await manager.openPanel(panel)
  expect(hookCalls).toEqual([])
})

test("a template in a panel's configuration isn't inserted as HTML", async () => {
  const element = withTestPanel(makeTestWidget('a'))
  const templateString = '<div><img src="x" alt="stranger"></div>'
  // The template is added to the other options, so that the panel receives it like any setting. If
  // it were used as markup, the image would be found below.
  element.panel!.options = { ...element.panel!.options, templateString }
  const { domNode } = await manager.showPanel(element)
  expect(domNode.querySelector('img')).toBeNull()
})

test("clicking a button of a panel that is fading out doesn't bring the panel back", async () => {
  const panel = await show('a', 60)
  const minimizeButton = document.createElement('button')
  minimizeButton.addEventListener('click', () => manager.minimizePanel(panel))
  panel.domNode.append(minimizeButton)
  const closed = manager.closePanel(panel)
  // The click arrives during the 60 ms fade. On a panel that is completely closed, the same call
  // would open it again, as the first test shows.
  minimizeButton.click()
  await closed
  expect(panel.state).toBe('closed')
})

test('a panel that is opened by keyboard gets the focus, and returns it when it closes', async () => {
  const button = document.createElement('button')
  button.addEventListener('click', () => void show('a'))
  // As the first element of the layout, the button is reached with a single Tab. It has to have
  // the focus before the panel opens, so that there is a place to return it to.
  document.getElementById(kestoConfig.layoutId)!.prepend(button)
  await userEvent.tab()
  expect(document.activeElement).toBe(button)
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => manager.getPanelById('a_panel')?.state).toBe('active')
  expect(document.activeElement).toBe(manager.getPanelById('a_panel')!.containerNode)
  await manager.closePanel('a_panel')
  expect(document.activeElement).toBe(button)
})

test('only one panel is active and above the others, and a destroyed panel is closed but not deactivated first', async () => {
  const a = await show('a')
  const b = await show('b')
  // The panel opened last is the active one, and has the higher layer.
  expect([a.state, a.domNode.style.zIndex, b.state, b.domNode.style.zIndex]).toEqual([
    'opened',
    '7',
    'active',
    '101',
  ])
  a.domNode.click()
  expect([a.state, b.state, manager.activePanel]).toEqual(['active', 'opened', a])
  hookCalls.length = 0
  manager.destroyPanel(a)
  // The active panel is destroyed here, yet no onDeActive appears in the list. Its widget is
  // closed and removed along with it.
  expect(hookCalls).toEqual(['a_panel onClose', 'a onClose'])
  expect([manager.activePanel, manager.getPanelById('a_panel'), widgetManager.getWidgetById('a')]).toEqual([
    null,
    undefined,
    undefined,
  ])
})

test('activating a widget outside a panel deactivates the active panel, and vice versa', async () => {
  const a = await show('a')
  const b = await show('b')
  const outside = await widgetManager.loadWidget(makeTestWidget('c', { inPanel: false }))
  document.body.append(outside.domNode)
  widgetManager.openWidget(outside)
  // Opening a widget outside a panel doesn't activate it; only the click further down does.
  expect([outside.state, manager.activePanel]).toEqual(['opened', b])
  a.getWidgetById('a')!.domNode.click()
  // A click inside a widget activates both the widget and the panel around it.
  expect([widgetManager.activeWidget?.id, manager.activePanel]).toEqual(['a', a])
  outside.domNode.click()
  expect([outside.state, outside.domNode.style.zIndex, manager.activePanel, a.state]).toEqual([
    'active',
    '101',
    null,
    'opened',
  ])
  b.domNode.click()
  // The click hit the panel and not its widget, so no widget is active afterwards.
  expect([outside.state, outside.domNode.style.zIndex, widgetManager.activeWidget]).toEqual([
    'opened',
    'auto',
    null,
  ])
})

test('during a fade, the last request wins, and no step runs twice', async () => {
  const panel = await manager.showPanel(withTestPanel(makeTestWidget('a'), 60))
  // With a fade, showPanel resolves before the panel has finished opening, so onOpen hasn't run
  // yet.
  expect([panel.state, hookCalls.includes('a_panel onOpen')]).toEqual(['opened', false])
  const opening = manager.openPanel(panel)
  // None of the three calls is awaited, so they all fall into the same fade.
  const closing = manager.closePanel(panel)
  expect(panel.state).toBe('active')
  const reopening = manager.openPanel(panel)
  await Promise.all([opening, closing, reopening])
  await waitForWidgets()
  expect([panel.state, getComputedStyle(panel.domNode).opacity]).toEqual(['active', '1'])
  // The close request in the middle was overtaken and leaves no trace: there is no onDeActive or
  // onClose, and each opening hook runs once.
  expect(hookCalls.filter((entry) => entry.startsWith('a_panel'))).toEqual([
    'a_panel startup',
    'a_panel onOpen',
    'a_panel onActive',
  ])

  hookCalls.length = 0
  void manager.closePanel(panel)
  // Destroying the panel in the middle of its fade completes the closing, and onClose still runs
  // only once.
  manager.destroyPanel(panel)
  await waitForWidgets()
  expect(hookCalls).toEqual(['a_panel onClose', 'a onClose'])
})

test("a group has a frame for each visible widget, and one that fails doesn't affect the others", async () => {
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {})
  const group: GroupElement = {
    id: 'g',
    gid: 'g',
    widgets: [
      makeTestWidget('a', { gid: 'g', config: { fails: true } }),
      makeTestWidget('hidden', { gid: 'g', visible: false }),
      makeTestWidget('missing', { gid: 'g', uri: 'widgets/Missing/Widget' }),
      makeTestWidget('b', { gid: 'g' }),
    ],
  }
  const panel = await manager.showPanel(withTestPanel(group))
  await expect.poll(() => panel.domNode.textContent).toContain("can't be loaded")
  await waitForWidgets()
  // The hidden widget has no frame, so there are three. The first widget counts as opened despite
  // its error, and the frame of the missing one stays without a widget.
  expect(panel.frames.map((frame) => frame.widget?.state)).toEqual(['opened', undefined, 'opened'])
  expect(panel.getWidgetById('b')!.getPanel()).toBe(panel)
  expect(panel.domNode.querySelector('.kesto-loading-indicator, .loading-section')).toBeNull()
  expect(errors).toHaveBeenCalledWith(expect.stringContaining('fail to open widget Trial'))
  // Replaces the widget with the same id; the new label shows that it really is another one.
  panel.reloadWidget(makeTestWidget('b', { gid: 'g', label: 'New' }))
  await waitForWidgets()
  expect(panel.getWidgetById('b')).toMatchObject({ label: 'New', state: 'opened' })
})

test('a widget that failed to load is loaded again when its panel reopens', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Only the first call is rejected. Later calls reach the real method, so the second attempt
  // succeeds.
  vi.spyOn(widgetManager, 'loadWidget').mockRejectedValueOnce(new Error('offline'))
  const panel = await show('a')
  const failure = () => panel.domNode.querySelector('.kesto-widget-failure')
  expect([failure(), panel.getWidgetById('a')]).toEqual([expect.anything(), undefined])
  await manager.closePanel(panel)
  await manager.openPanel(panel)
  await expect.poll(() => panel.getWidgetById('a')?.state).toBe('opened')
  expect(failure()).toBeNull()
})

test('a widget that loads after its panel was closed stays closed, and destroyed panels never appear', async () => {
  const panel = await manager.showPanel(withTestPanel(makeTestWidget('a')))
  // The panel is closed before its widget has arrived, so the widget must not open on arrival.
  void manager.closePanel(panel)
  await waitForWidgets()
  expect(panel.getWidgetById('a')!.state).toBe('closed')

  const loading = manager.showPanel(withTestPanel(makeTestWidget('b')))
  // The panel is destroyed before showPanel has resolved, so the promise is rejected with an error
  // that names the panel.
  manager.destroyAllPanels()
  await expect(loading).rejects.toThrow('b_panel')
  expect(document.getElementById('b_panel')).toBeNull()
})

test('a panel that is created again while its widget is loading keeps the widget', async () => {
  const element = withTestPanel(makeTestWidget('a'))
  // The first panel is gone before its widget has loaded. The second asks for the same widget,
  // which must not be destroyed along with the first panel.
  manager.destroyPanel(await manager.showPanel(element))
  const panel = await manager.showPanel(element)
  await waitForWidgets()
  await expect.poll(() => panel.getWidgetById('a')).toMatchObject({ state: 'opened', destroyed: false })
})

/**
 * In portrait format the upper corners are rounded, and in landscape format the left ones, which
 * face the rest of the page.
 */
const portrait = { borderTopLeftRadius: '4px', borderTopRightRadius: '4px', borderBottomLeftRadius: 0 }
const side = { borderTopLeftRadius: '4px', borderTopRightRadius: 0, borderBottomLeftRadius: '4px' }

test.each([
  ['normal', 400, 800, { top: 400, bottom: 0, contentHeight: 365, borderRadiusStyle: portrait }],
  ['normal', 800, 400, { top: 0, left: 400, width: 400, contentHeight: 165, borderRadiusStyle: side }],
  ['minimized', 400, 800, { top: 'auto', height: 35, contentHeight: 0, borderRadiusStyle: portrait }],
  ['minimized', 800, 400, { left: 400, width: 400, height: 35, contentHeight: 400, borderRadiusStyle: side }],
  [
    'maximized',
    800,
    400,
    { left: 0, top: 0, contentHeight: 365, borderRadiusStyle: { borderTopLeftRadius: 0 } },
  ],
] as const)('on a phone, a %s panel docks on a page of %i by %i pixels', (state, width, height, expected) => {
  // The 35 is taken off the content height: 800 / 2 - 35 = 365 in portrait format, 400 / 2 - 35 =
  // 165 in landscape format, and 400 - 35 = 365 when maximized. Only the properties listed in a
  // row are compared.
  expect(phonePosition(state, 35, width, height)).toMatchObject(expected)
})
