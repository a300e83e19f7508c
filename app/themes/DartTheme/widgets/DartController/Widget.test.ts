import type { ConfigElement, GroupElement } from 'kesto/AppConfig'
import 'kesto/testPage'
import WidgetManager from 'kesto/WidgetManager'
import { groupOf, openHeader, poolOf } from 'themes/shared/header/testHeader.fixture'
import { afterEach, expect, it } from 'vitest'
import nls from './nls/strings.json'
import Widget from './Widget'

const manager = WidgetManager.getInstance()
let dock: Widget

afterEach(() => {
  dock.panelManager.destroyAllPanels()
  dock.destroy()
  manager.destroyAllWidgets()
})

function show(widgets: ConfigElement[], groups: GroupElement[] = [], width = 1200): void {
  dock = openHeader(Widget, nls, widgets, { groups, width })
}

const find = (selector: string) => dock.domNode.querySelector<HTMLElement>(selector)!
const icon = (id: string) => find(`.icon-node[settingId="${id}"]`)
const getOpenPanelIds = () =>
  dock.panelManager.panels.filter(({ state }) => state !== 'closed').map(({ id }) => id)
const leftOf = (id: string) => dock.panelManager.getPanelById(`${id}_panel`)!.position.left

it('contains the navigation tools and the first search box, and divides the other icons into pages', async () => {
  const names = ['HomeButton', 'Search', 'Search'].map((name) => ({ name }))
  show(poolOf(20, names), [], 700)
  await expect.poll(() => find('.slot:not([hidden]) > #w1')).not.toBeNull()
  expect([icon('w0'), icon('w1'), icon('w2').title]).toEqual([null, null, 'Widget 2'])
  // The icons are on several pages from the start, not only after the window was resized.
  const count = () => find('.navigation').childElementCount
  await expect.poll(count).toBeGreaterThan(1)
  document.getElementById(kestoConfig.layoutId)!.style.width = '1800px'
  await expect.poll(count).toBe(0)
  dock.onAction('highLight', { widgetId: 'w0', data: {} })
  expect(find('.kesto-highlight').getAttribute('settingId')).toBe('w0')
})

it('opens several panels, each at a free position', async () => {
  show(poolOf(4))
  for (const id of ['w0', 'w1', 'w2']) icon(id).click()
  // A second click cancels opening.
  icon('w2').click()
  await expect.poll(getOpenPanelIds).toEqual(['w0_panel', 'w1_panel'])
  expect(leftOf('w1')).toBeGreaterThan(leftOf('w0') as number)
  // Another widget may request a panel that is already open.
  const lefts = () => ['w0', 'w1'].map(leftOf)
  const before = lefts()
  dock.setOpenedIds(['w0', 'w1'])
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(lefts()).toEqual(before)
  // The panel's own button closes it.
  await dock.panelManager.closePanel('w0_panel')
  expect([dock.getOpenedIds(), icon('w0').ariaPressed]).toEqual([['w1'], 'false'])
  icon('w3').click()
  await expect.poll(getOpenPanelIds).toContain('w3_panel')
  icon('w0').click()
  await expect.poll(getOpenPanelIds).toContain('w0_panel')
  expect(new Set(['w0', 'w1', 'w3'].map(leftOf)).size).toBe(3)
  // The configuration is shared, so it must not change.
  expect(dock.appConfig.widgetPool.widgets![0]!.panel!.position).toEqual({ zIndex: 7 })
})

it('opens each widget of a group in its own panel, and remembers which ones are open', async () => {
  show(poolOf(1), [groupOf('Talk', 1, ['a', 'b'])])
  icon('Talk').click()
  await expect.poll(getOpenPanelIds).toEqual(['a_panel', 'b_panel'])
  expect(dock.getOpenedIds()).toEqual(['a', 'b'])
  await dock.panelManager.closePanel('a_panel')
  expect(dock.getOpenedIds()).toEqual(['b'])
  icon('Talk').click()
  await expect.poll(getOpenPanelIds).toEqual(['a_panel', 'b_panel'])
  icon('Talk').click()
  await expect.poll(getOpenPanelIds).toEqual([])
  dock.setOpenedIds(['b', 'w0', 'gone'])
  await expect.poll(dock.getOpenedIds.bind(dock)).toEqual(['b', 'w0'])
  dock.setOpenedIds(['Talk'])
  await expect.poll(dock.getOpenedIds.bind(dock)).toEqual(['b', 'w0', 'a'])
})

it('is minimized while a widget without a panel is open, and closes that widget when restored', async () => {
  show(poolOf(2, [{ inPanel: false }, { inPanel: false }]))
  icon('w0').click()
  await expect.poll(() => manager.getWidgetById('w0')?.state).toBe('opened')
  expect([dock.minimized, manager.getWidgetById('w0')!.position]).toMatchObject([
    true,
    { right: 0, bottom: 78 },
  ])
  dock.setOpenedIds(['w1'])
  await expect.poll(() => manager.getWidgetById('w1')?.state).toBe('opened')
  expect([manager.getWidgetById('w0')!.state, dock.minimized]).toEqual(['closed', true])
  find('.toggle').click()
  expect([manager.getWidgetById('w1')!.state, dock.minimized]).toEqual(['closed', false])
})
