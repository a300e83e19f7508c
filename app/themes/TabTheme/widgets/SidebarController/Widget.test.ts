import type { ConfigElement, GroupElement, LiveAppConfig, WidgetElement } from 'kesto/AppConfig'
import freshPage, { makeMapElement, setDirection } from 'kesto/testPage'
import { makeTestWidget } from 'kesto/testWidgets.fixture'
import WidgetManager from 'kesto/WidgetManager'
import topic from 'toolkit/topic'
import { afterEach, expect, it } from 'vitest'
import nls from './nls/strings.json'
import Widget from './Widget'

const manager = WidgetManager.getInstance()
let sidebar: Widget
/** The positions that the map's leading edge was given, in order. */
let edges: unknown[] = []
topic.subscribe('changeMapPosition', ({ left }) => edges.push(left))

afterEach(() => {
  sidebar.panelManager.destroyAllPanels()
  manager.destroyAllWidgets()
  appInfo.isRunInMobile = false
  setDirection('ltr')
})

const panel = { uri: 'themes/TabTheme/panels/TabPanel/Panel' }

/** Widgets with the IDs "w0", "w1" ... and the labels "Widget 0", "Widget 1" ... */
const poolOf = (count: number, overrides: Record<number, Partial<WidgetElement>> = {}): ConfigElement[] =>
  Array.from({ length: count }, (_, i) =>
    makeTestWidget(`w${i}`, { index: i, label: `Widget ${i}`, panel, ...overrides[i] }),
  )

const group: GroupElement = {
  id: 'talk',
  label: 'Talk',
  index: 9,
  visible: true,
  panel,
  widgets: ['a', 'b', 'c'].map((id) => makeTestWidget(id, { gid: 'talk', label: id, visible: id !== 'b' })),
}

async function show(
  widgets: ConfigElement[],
  { groups = [] as GroupElement[], width = 1000, height = 700 } = {},
): Promise<Widget> {
  freshPage({ width, height }).append(makeMapElement(44))
  const appConfig = { map: {}, widgetOnScreen: {}, widgetPool: { widgets, groups } } as unknown
  manager.appConfig = appConfig as LiveAppConfig
  edges = []
  sidebar = manager.createWidget(
    makeTestWidget('sidebar', { name: 'SidebarController', label: 'Tools', folderUrl: '/', inPanel: false }),
    Widget as never,
    { i18n: nls, config: {} } as never,
  ) as Widget
  sidebar.setPosition({ left: 0, top: 44, bottom: 0, relativeTo: 'browser' })
  manager.openWidget(sidebar)
  return sidebar
}

const title = (name: string) =>
  [...sidebar.domNode.querySelectorAll<HTMLElement>(`.title-node[title="${name}"]`)].find(
    (node) => node.offsetParent,
  )!
const toggleSidebar = () => sidebar.doResizeNode.click()
const entry = (name: string) =>
  [...sidebar.domNode.querySelectorAll<HTMLElement>('.other-group')].find(
    (node) => node.textContent === name,
  )!
/** The names of the widgets that are visible in the sidebar. */
const visibleNames = () =>
  [...sidebar.domNode.querySelectorAll<HTMLElement>('.tab-widget-frame:has(.kesto-widget)')]
    .filter((frame) => frame.checkVisibility())
    .map((frame) => frame.querySelector('.title-label')!.textContent)
const stateOf = (id: string) => manager.getWidgetById(id)?.state ?? 'closed'

it.each([
  [0, [], [], ''],
  [5, [1, 3], ['Widget 0', 'Widget 1', 'Widget 2', 'Widget 3', 'Widget 4'], 'Widget 3'],
  [6, [1, 5], ['Widget 0', 'Widget 1', 'Widget 2', 'Widget 3', 'more'], 'Widget 1'],
  [7, [4, 5], ['Widget 0', 'Widget 1', 'Widget 2', 'Widget 3', 'more'], 'Widget 5'],
])(
  'the sidebar has tabs for %i elements, and opens the last one with `openAtStart`, preferably one that has a tab',
  async (count, starts, tabs, open) => {
    await show(poolOf(count, Object.fromEntries(starts.map((i) => [i, { openAtStart: true }]))))
    expect([...sidebar.titleListNode.children].map((node) => (node as HTMLElement).title)).toEqual(tabs)
    await expect.poll(visibleNames).toEqual(open ? [open] : [])
    expect(sidebar.windowState).toBe(open ? 'normal' : 'minimized')
    expect(edges.at(-1)).toBe(open ? 380 : 48)
  },
)

it("folding the sidebar closes its panel and moves the map's edge, and unfolding it undoes both", async () => {
  await show(poolOf(3))
  title('Widget 1').click()
  await expect.poll(visibleNames).toEqual(['Widget 1'])
  expect([sidebar.windowState, sidebar.domNode.offsetWidth, edges.at(-1)]).toEqual(['normal', 380, 380])
  toggleSidebar()
  expect([sidebar.windowState, sidebar.domNode.offsetWidth, edges.at(-1)]).toEqual(['minimized', 48, 48])
  expect([stateOf('w1'), sidebar.getOpenedIds()]).toEqual(['closed', []])
  toggleSidebar()
  await expect.poll(() => stateOf('w1')).toBe('opened')
  expect(visibleNames()).toEqual(['Widget 1'])
  // Some widgets call these methods directly.
  sidebar._resizeToMin()
  expect(sidebar.windowState).toBe('minimized')
  sidebar._resizeToMax()
  expect(sidebar.windowState).toBe('normal')
  // Simulate a table that closes the panel on a phone because it needs the space.
  await expect.poll(() => stateOf('w1')).toBe('opened')
  void sidebar.panelManager.closePanel('w1_panel')
  await expect.poll(() => sidebar.windowState).toBe('minimized')
  // Simulate a tool that closed its panel to reveal the map, and now reopens it.
  void sidebar.panelManager.openPanel('w1_panel')
  expect([sidebar.windowState, sidebar.getOpenedIds()]).toEqual(['normal', ['w1']])
  await expect.poll(visibleNames).toEqual(['Widget 1'])
})

it('the sidebar shows only the last selected element, and nothing once it is folded', async () => {
  await show(poolOf(3))
  title('Widget 0').click()
  title('Widget 1').click()
  title('Widget 2').click()
  await expect.poll(visibleNames).toEqual(['Widget 2'])
  expect(sidebar.panelManager.panels.filter(({ state }) => state !== 'closed').map(({ id }) => id)).toEqual([
    'w2_panel',
  ])
  title('Widget 1').click()
  toggleSidebar()
  await new Promise((resolve) => setTimeout(resolve, 200))
  expect([stateOf('w1'), stateOf('w2'), sidebar.getOpenedIds()]).toEqual(['closed', 'closed', []])
})

it('a widget without a panel opens on the map, and stays open while the sidebar shows others', async () => {
  await show(poolOf(3, { 1: { inPanel: false } }))
  title('Widget 0').click()
  await expect.poll(visibleNames).toEqual(['Widget 0'])
  title('Widget 1').click()
  // The second half of a double click doesn't close the widget again.
  title('Widget 1').dispatchEvent(new MouseEvent('click', { detail: 2, bubbles: true }))
  await expect.poll(() => stateOf('w1')).toBe('opened')
  expect([sidebar.windowState, title('Widget 1').ariaPressed]).toEqual(['minimized', 'true'])
  toggleSidebar()
  await expect.poll(visibleNames).toEqual(['Widget 0'])
  expect([sidebar.windowState, stateOf('w1')]).toEqual(['normal', 'opened'])
  expect(sidebar.getOpenedIds()).toEqual(['w1', 'w0'])
  title('Widget 1').click()
  await expect.poll(() => stateOf('w1')).toBe('closed')
  expect([sidebar.windowState, visibleNames()]).toEqual(['normal', ['Widget 0']])
})

it.each(['ltr', 'rtl'] as const)(
  'elements without a tab are in a list that slides over the tabs (%s)',
  async (direction) => {
    setDirection(direction)
    await show(poolOf(6), { groups: [group] })
    title('Widget 2').click()
    await expect.poll(visibleNames).toEqual(['Widget 2'])
    title('more').click()
    const list = sidebar.otherGroupNode
    const gapBesideList = () => {
      const [outer, inner] = [sidebar.domNode, list].map((node) => node.getBoundingClientRect())
      return direction === 'ltr' ? inner!.left - outer!.left : outer!.right - inner!.right
    }
    await expect.poll(gapBesideList).toBe(48)
    expect([...list.querySelectorAll('.other-group')].map((node) => node.textContent)).toEqual([
      'Widget 4',
      'Widget 5',
      'Talk',
    ])
    // A click on the edge of the contents, which is still visible, leads back to them.
    sidebar.domNode.click()
    await expect.poll(() => list.hidden).toBe(true)
    expect([sidebar.getSelectedIndex(), visibleNames()]).toEqual([2, ['Widget 2']])

    title('more').click()
    entry('Talk').click()
    await expect.poll(visibleNames).toEqual(['a', 'c'])
    expect(sidebar.tabs[4]!.titleNode.textContent).toBe('Talk')
    const frames = [...sidebar.domNode.querySelectorAll<HTMLElement>('.tab-widget-frame')]
    expect(
      frames.filter((frame) => frame.offsetParent).map((frame) => frame.offsetHeight)[0],
    ).toBeGreaterThan(250)
    await expect.poll(() => list.hidden).toBe(true)

    title('more').click()
    entry('Widget 5').click()
    await expect.poll(visibleNames).toEqual(['Widget 5'])
    expect([sidebar.getSelectedIndex(), sidebar.tabs[4]!.titleNode.checkVisibility()]).toEqual([4, false])
    expect(stateOf('a')).toBe('closed')
  },
)

it.each(['w2', 'w5'])('another widget can open %s by its ID, whatever the sidebar shows', async (id) => {
  await show(poolOf(6, { 1: { inPanel: false } }))
  title('Widget 1').click()
  await expect.poll(() => stateOf('w1')).toBe('opened')
  // The incident planning widgets call these methods in this order.
  sidebar._hideOffPanelWidgets()
  let selectedIndex = 0
  for (const [index, { config, flag }] of sidebar.tabs.entries()) {
    if (flag !== 'more' && config.id === id) {
      selectedIndex = index
      break
    }
    if (flag !== 'more') continue
    selectedIndex = index
    for (const element of 'flag' in config ? config.groups : [])
      if (element.id === id) sidebar._addGroupToMoreTab(element)
  }
  sidebar.selectTab(selectedIndex)
  await new Promise((resolve) => setTimeout(resolve, 500))
  sidebar._resizeToMax()
  await expect.poll(() => sidebar.otherGroupNode.hidden).toBe(true)
  await expect.poll(visibleNames).toEqual([id.replace('w', 'Widget ')])
  expect([sidebar.windowState, stateOf('w1'), stateOf(id)]).toEqual(['normal', 'closed', 'opened'])
})

it('a new sidebar reopens what was open', async () => {
  const pool = poolOf(7, { 6: { inPanel: false } })
  await show(pool)
  sidebar.setOpenedIds(['w6', 'w5'])
  await expect.poll(visibleNames).toEqual(['Widget 5'])
  await expect.poll(() => stateOf('w6')).toBe('opened')
  const ids = sidebar.getOpenedIds()
  sidebar.panelManager.destroyAllPanels()
  manager.destroyAllWidgets()
  await show(pool)
  manager.changeWindowStateTo(sidebar, 'normal')
  sidebar.setOpenedIds(ids)
  await expect.poll(visibleNames).toEqual(['Widget 5'])
  await expect.poll(() => stateOf('w6')).toBe('opened')
  expect([sidebar.moreTabOpened, manager.getWidgetById('w0')]).toEqual([false, undefined])
})

it('on a phone, the sidebar slides up over the map in portrait, and is beside the map in landscape', async () => {
  appInfo.isRunInMobile = true
  await show(poolOf(2), { width: 390, height: 780 })
  expect([edges.at(-1), sidebar.domNode.offsetHeight]).toEqual([48, 736])
  title('Widget 0').click()
  await expect.poll(visibleNames).toEqual(['Widget 0'])
  const { offsetLeft, offsetTop, offsetWidth, offsetHeight } = sidebar.domNode
  expect([offsetLeft, offsetTop, offsetWidth, offsetHeight]).toEqual([0, 390, 390, 390])
  expect(edges.at(-1)).toBe(0)
  Object.assign(document.getElementById(kestoConfig.layoutId)!.style, { width: '780px', height: '390px' })
  window.dispatchEvent(new Event('resize'))
  expect([edges.at(-1), sidebar.domNode.offsetWidth, sidebar.domNode.offsetTop]).toEqual([351, 351, 44])
  // The size of a page that is zoomed to 400%.
  Object.assign(document.getElementById(kestoConfig.layoutId)!.style, { width: '320px', height: '256px' })
  window.dispatchEvent(new Event('resize'))
  expect(sidebar.domNode.offsetWidth).toBe(280)
})
