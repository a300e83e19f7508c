import type { ConfigElement, GroupElement } from 'kesto/AppConfig'
import WidgetManager from 'kesto/WidgetManager'
import { groupOf, openHeader, poolOf } from 'themes/shared/header/testHeader.fixture'
import { afterEach, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import fitBar from './fitBar'
import nls from './nls/strings.json'
import Widget from './Widget'

const manager = WidgetManager.getInstance()
let bar: Widget

afterEach(() => {
  if (!bar) return
  bar.panelManager.destroyAllPanels()
  bar.destroy()
  manager.destroyAllWidgets()
  appInfo.isRunInMobile = false
})

it.each([
  [1000, 10, false, { width: 500, capacity: 9, margin: 8 }],
  [1000, 3, false, { width: 204, capacity: 3, margin: 6 }],
  [400, 10, true, { width: 400, capacity: 8, margin: 8 }],
  [400, 5, true, { width: 400, capacity: 5, margin: 33 }],
])(
  'on a map %i pixels wide, the bar shows as many of %i icons as fit (phone: %s)',
  (width, icons, isPhone, fit) => {
    expect(fitBar(width, icons, isPhone)).toEqual(fit)
  },
)

const panel = {
  uri: 'themes/LaunchpadTheme/panels/LaunchpadPanel/Panel',
  position: { width: 350, height: 480, margin: 10, relativeTo: 'map' as const },
  options: { animationDuration: 0 },
}
const inPanel = <T extends ConfigElement>(element: T): T => ({ ...element, panel })

function show(widgets: ConfigElement[], groups: GroupElement[] = [], width = 1000): void {
  appInfo.isRunInMobile = width < 600
  const inPanels = groups.map((group) => ({ ...inPanel(group), widgets: group.widgets.map(inPanel) }))
  bar = openHeader(Widget, nls, widgets.map(inPanel), { groups: inPanels, width })
}

const nodes = () => [...document.querySelectorAll<HTMLElement>('.docker > button:not(.out)')]
const names = () => nodes().map(({ ariaLabel }) => ariaLabel)
const icon = (name: string) =>
  document.querySelector<HTMLElement>(`.kesto-anchorbar-iconitem[aria-label="${name}"]`)!
const leftOf = (id: string) => bar.panelManager.getPanelById(`${id}_panel`)?.domNode.offsetLeft
const getOpenPanelIds = () =>
  bar.panelManager.panels.filter(({ state }) => state !== 'closed').map(({ id }) => id)

it('opens panels side by side, each at the first free position', async () => {
  show(poolOf(4))
  for (const name of ['Widget 0', 'Widget 1']) icon(name).click()
  await expect.poll(() => [leftOf('w0'), leftOf('w1')]).toEqual([10, 370])
  expect(bar.getOpenedIds()).toEqual(['w0', 'w1'])
  await bar.panelManager.closePanel('w0_panel')
  expect([icon('Widget 0').ariaPressed, bar.getOpenedIds()]).toEqual(['false', ['w1']])
  icon('Widget 2').click()
  await expect.poll(() => leftOf('w2')).toBe(10)
  // A panel that was open before moves to the position that is free now.
  bar.setOpenedIds(['w0', 'w1', 'nobody'])
  await expect
    .poll(() => [leftOf('w0'), bar.panelManager.getPanelById('w0_panel')?.state])
    .toEqual([20, 'active'])
  expect(bar.getOpenedIds()).toEqual(['w1', 'w2', 'w0'])
})

it('doesn’t open a widget if the user clicks again before it has loaded', async () => {
  show(poolOf(2))
  icon('Widget 0').click()
  icon('Widget 0').click()
  icon('Widget 1').click()
  await expect.poll(getOpenPanelIds).toEqual(['w1_panel'])
  expect(bar.getOpenedIds()).toEqual(['w1'])
})

it('shows only some of many icons, and the keyboard brings the others into view', async () => {
  show(poolOf(20, [...Array(12).fill({}), { openAtStart: true }]))
  expect(names()).toEqual(
    poolOf(17)
      .slice(8)
      .map(({ label }) => label),
  )
  await expect.poll(getOpenPanelIds).toEqual(['w12_panel'])
  document.querySelector<HTMLElement>('.nextBtn')!.click()
  expect(names().at(-1)).toBe('Widget 17')
  nodes()[0]!.focus()
  await userEvent.keyboard('{Home}')
  expect([names()[0], document.activeElement]).toEqual(['Widget 0', icon('Widget 0')])
})

it('on a phone, shows icons that don’t fit as tiles, and puts them back when there is room', async () => {
  show(poolOf(10), [], 400)
  expect(names()).toEqual([...poolOf(7).map(({ label }) => label), 'More Widgets'])
  icon('More Widgets').click()
  const tiles = () =>
    [...document.querySelectorAll('.kesto-anchorbar-more button')].map(({ ariaLabel }) => ariaLabel)
  expect(tiles()).toEqual(['Widget 7', 'Widget 8', 'Widget 9', 'Close'])
  icon('Widget 8').click()
  expect(tiles()).toEqual([])
  await expect.poll(getOpenPanelIds).toEqual(['w8_panel'])

  icon('More Widgets').click()
  expect(icon('Widget 8').ariaPressed).toBe('true')
  appInfo.isRunInMobile = false
  document.getElementById(kestoConfig.layoutId)!.style.width = '1200px'
  await expect.poll(names).toEqual(poolOf(10).map(({ label }) => label))
  expect([tiles(), document.querySelector('.kesto-header-more-cover')]).toEqual([[], null])
})

it('opens the widgets of a group from the group’s own window', async () => {
  show(poolOf(1), [groupOf('Talk', 5, ['a', 'b'])])
  icon('Talk').focus()
  await userEvent.keyboard('{Enter}')
  expect([document.activeElement, icon('Talk').ariaExpanded]).toEqual([icon('a'), 'true'])
  await userEvent.keyboard('{ArrowRight}{Enter}')
  await expect.poll(getOpenPanelIds).toEqual(['b_panel'])
  expect(bar.getOpenedIds()).toEqual(['b', 'Talk'])
  icon('a').focus()
  await userEvent.keyboard('{Escape}')
  expect([document.activeElement, bar.getOpenedIds()]).toEqual([icon('Talk'), ['b']])
})
