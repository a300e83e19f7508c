/*
 * Runs the header in a real browser page and checks which icons fit, which widgets are open and
 * how much room the map leaves. `show` sets the page size and opens a header, `click` presses an
 * icon in its strip, and a subscription records the positions published for the map. Widgets open
 * asynchronously, so the tests poll for a panel's state before they look at the map.
 * `mapPositions` and `header` are shared by the tests: `show` renews both, and `afterEach`
 * destroys what is left.
 */
import type { ConfigElement, GroupElement, Position } from 'kesto/AppConfig'
import WidgetManager from 'kesto/WidgetManager'
import { groupOf, openHeader, poolOf } from 'themes/shared/header/testHeader.fixture'
import topic from 'toolkit/topic'
import { afterEach, expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { getAreaAbove } from './mapArea'
import nls from './nls/strings.json'
import Widget from './Widget'

const manager = WidgetManager.getInstance()
let header: Widget | undefined
/** The positions that the map was given, in order. */
let mapPositions: Position[] = []
// This subscription outlives the single tests. Destroying a header publishes a position too, which
// is why `show` empties the list.
topic.subscribe('changeMapPosition', (position) => mapPositions.push(position))

afterEach(async () => {
  header?.panelManager.destroyAllPanels()
  header?.destroy()
  manager.destroyAllWidgets()
  appInfo.isRunInMobile = false
  await page.viewport(1280, 800)
})

async function show(
  widgets: ConfigElement[],
  { width = 1024, groups = [] as GroupElement[], about = '' } = {},
) {
  await page.viewport(width, 700)
  mapPositions = []
  // The default edges are the number 0, while a folded panel gives the string '0px'. The
  // expectations use this to tell a closed panel from a folded one.
  const map = { position: { left: 0, top: 48, right: 0, bottom: 0 } }
  const extraConfig = { title: 'Trees <b>&amp;</b> streets', map, widgetOnScreen: {}, about }
  header = openHeader(Widget, nls, widgets, { groups, width, height: 48, extraConfig })
  return header
}

/**
 * The tiles behind the "more" icon are icon nodes too, and are left out.
 */
const iconTitles = () =>
  [...document.querySelectorAll('.icon-node:not(.tile)')].map((icon) => icon.getAttribute('title'))
const click = (title: string) =>
  document.querySelector<HTMLElement>(`.icon-strip [title="${title}"]`)!.click()

// A cell is 45 pixels wide, so the strip has 8 × 45 = 360 pixels, or 2 × 45 = 90 on pages of up to
// 760 pixels. If the elements don't fit, "more" takes one cell: 9 elements leave 7 icons, and 3
// elements on a narrow page leave one.
it.each([
  [1024, 8, 360, 8, false],
  [1024, 9, 360, 7, true],
  [761, 3, 360, 3, false],
  [760, 3, 90, 1, true],
])(
  'on a page of %i pixels, %i elements get an icon strip of %i pixels',
  async (width, count, stripWidth, icons, hasMore) => {
    const { containerNode, headerNode } = await show(poolOf(count), { width })
    expect(containerNode.offsetWidth).toBe(stripWidth)
    expect(iconTitles()).toEqual([...poolOf(icons).map(({ label }) => label), ...(hasMore ? ['more'] : [])])
    expect(headerNode.offsetWidth + stripWidth).toBeLessThanOrEqual(width)
  },
)

it('the map makes room for a panel until the panel folds or closes, and stays while another one opens', async () => {
  const { panelManager } = await show(poolOf(3))
  const right = () => mapPositions.at(-1)?.right
  click('Widget 0')
  await expect.poll(() => panelManager.getPanelById('w0_panel')?.state).toBe('active')
  expect(right()).toBe('360px')
  panelManager.minimizePanel('w0_panel')
  expect(right()).toBe('0px')
  panelManager.normalizePanel('w0_panel')
  expect(right()).toBe('360px')

  // From here on, only the positions published during the change of widgets count. Closing the
  // first widget queues its map update as a microtask, and by then the second one is the open
  // element, so the default area must not appear. `toContain` compares strictly: '0px' would not
  // match.
  mapPositions = []
  click('Widget 1')
  await expect.poll(() => panelManager.getPanelById('w1_panel')?.state).toBe('active')
  expect(panelManager.getPanelById('w0_panel')?.state).toBe('closed')
  expect(mapPositions.map((position) => position.right)).not.toContain(0)

  void panelManager.closePanel('w1_panel')
  // The room is given back only once the panel's state is "closed", after it has faded out, hence
  // the poll.
  await expect.poll(right).toBe(0)
  expect(header!.openedId).toBe('')
})

it('after clicks on two icons in a row, only the last one opens', async () => {
  const { panelManager } = await show(poolOf(3))
  click('Widget 0')
  click('Widget 2')
  await expect.poll(() => panelManager.getPanelById('w2_panel')?.state).toBe('active')
  // The first widget may have no panel at all if the second click came early enough, which counts
  // as closed.
  await expect.poll(() => panelManager.getPanelById('w0_panel')?.state ?? 'closed').toBe('closed')
  const selectedIcons = document.querySelectorAll('.icon-strip .kesto-state-selected')
  expect([...selectedIcons].map((icon) => icon.getAttribute('title'))).toEqual(['Widget 2'])
  const openSymbols = document.querySelectorAll('.widget-open-symbol:not(.corvaneCTHidden)')
  // The notch is a direct child of its icon, so comparing parents shows that the selected icon has
  // the only visible one.
  expect([...openSymbols].map((symbol) => symbol.parentElement)).toEqual([...selectedIcons])
})

it('the menu of a group opens and closes without closing the open widget', async () => {
  const { panelManager } = await show(poolOf(2), {
    groups: [groupOf('Talk', 5, ['a', 'b']), groupOf('More talk', 6, ['c', 'd'])],
  })
  const stateOf = (id: string) => panelManager.getPanelById(`${id}_panel`)?.state ?? 'closed'
  const items = () =>
    [...document.querySelectorAll('.kesto-drop-menu .menu-item')].map((item) => item.textContent)
  click('Widget 0')
  await expect.poll(() => stateOf('w0')).toBe('active')
  click('Talk')
  expect(items()).toEqual(['a', 'b'])
  // A resize can rebuild the icons, which would lose the open menu if `_createIconNodes` didn't
  // open it again by the id of its group.
  header!.resize()
  expect(items()).toEqual(['a', 'b'])
  click('More talk')
  expect(items()).toEqual(['c', 'd'])
  click('More talk')
  expect(items()).toEqual([])
  expect(stateOf('w0')).toBe('active')

  click('Talk')
  document.querySelector<HTMLElement>('.menu-item')!.click()
  await expect.poll(() => stateOf('a')).toBe('active')
  expect(stateOf('w0')).toBe('closed')
  // The icon of its group is selected, and opening another widget closes it, too.
  expect(document.querySelector('.icon-strip .kesto-state-selected')?.getAttribute('title')).toBe('Talk')
  click('Widget 1')
  await expect.poll(() => stateOf('w1')).toBe('active')
  expect(stateOf('a')).toBe('closed')
})

it('an icon stays selected when the widget beside it closes by itself', async () => {
  // Widget 0 opens outside a panel, so the map keeps its default area and the icon stays selected
  // after the widget closes.
  await show(poolOf(2, [{ inPanel: false }]))
  click('Widget 0')
  await expect.poll(() => manager.getWidgetById('w0')?.state).toBe('opened')
  expect(mapPositions.at(-1)?.right).toBe(0)
  const icon = document.querySelector('.icon-strip [title="Widget 0"]')!
  const openSymbol = icon.querySelector('.widget-open-symbol')!
  await expect.poll(() => openSymbol.className).not.toContain('corvaneCTHidden')
  manager.closeWidget('w0')
  expect(icon.className).toContain('kesto-state-selected')
  expect(openSymbol.className).toContain('corvaneCTHidden')
  // Simulate another widget that opens it.
  header!.setOpenedIds(['w0'])
  // `openedId` is still "w0" at this point, so passing the same id again has to reopen a closed
  // widget.
  await expect.poll(() => manager.getWidgetById('w0')!.state).toBe('opened')
  click('Widget 1')
  await expect.poll(() => header!.panelManager.getPanelById('w1_panel')?.state).toBe('active')
})

it('the About page opens like a widget of the pool', async () => {
  const { aboutNode, panelManager } = await show(poolOf(1), { about: 'widgets/Trial/Widget' })
  expect(aboutNode.textContent).toBe('About')
  aboutNode.click()
  // The id of the About element is its `uri` followed by "_1", and the panel's id adds "_panel".
  const state = () => panelManager.getPanelById('widgets/Trial/Widget_1_panel')?.state
  await expect.poll(state).toBe('active')
  expect([mapPositions.at(-1)?.right, aboutNode.ariaPressed]).toEqual(['360px', 'true'])
  aboutNode.click()
  await expect.poll(state).toBe('closed')
  aboutNode.click()
  await expect.poll(state).toBe('active')
  // The header has to destroy this panel itself, because the About page isn't in the pool.
  header!.destroy()
  expect(state()).toBeUndefined()
  expect((await show(poolOf(1))).aboutNode.offsetWidth).toBe(0)
})

it('on a phone, the map ends above the panel', async () => {
  appInfo.isRunInMobile = true
  const { panelManager } = await show(poolOf(1), { width: 390 })
  click('Widget 0')
  await expect.poll(() => panelManager.getPanelById('w0_panel')?.state).toBe('active')
  // The panel's top edge is at 350, half of the page's 700 pixels. Without a table, `getAreaAbove`
  // returns the larger of 0 and 350.
  expect(mapPositions.at(-1)).toEqual({ right: 0, bottom: 350 })
  // The header is laid out again, for example after a sign-in.
  header!.resize()
  expect(mapPositions.at(-1)).toEqual({ right: 0, bottom: 350 })
  click('Widget 0')
  await expect.poll(() => mapPositions.at(-1)).toEqual({ right: 0, bottom: 0 })
})

it('the map leaves room for the attribute table below it', async () => {
  const { panelManager } = await show(poolOf(1))
  const table = Object.assign(document.createElement('div'), { className: 'kesto-widget-attributetable' })
  // Without borders or content, the fixed height makes `clientHeight` 120, which the header reads
  // as the table's height.
  table.style.cssText = 'position: absolute; height: 120px'
  document.getElementById(kestoConfig.layoutId)!.append(table)
  header!.resize()
  expect(mapPositions.at(-1)).toEqual({ right: 0, bottom: 120 })
  click('Widget 0')
  await expect.poll(() => panelManager.getPanelById('w0_panel')?.state).toBe('active')
  // Beside a panel only the right edge changes, and the table's height remains the bottom edge.
  // The table's left edge is set to '0px' when the map's width changes.
  expect([mapPositions.at(-1), table.style.left]).toEqual([{ right: '360px', bottom: 120 }, '0px'])
})

// The title bar is 36 pixels high. Unless the panel is "normal", a table of 40 exceeds the bar and
// sets the edge, whereas one of 20 doesn't, which leaves '36px' with touch and '0px' without. For
// a normal panel the larger value wins: 350 against 0, but 400 against 350.
it.each([
  [undefined, 0, 20, true, '36px'],
  [undefined, 0, 40, true, 40],
  [undefined, 0, 20, false, '0px'],
  ['minimized', 0, 0, true, '36px'],
  ['normal', 350, 0, true, 350],
  ['normal', 350, 400, true, 400],
] as const)(
  'on a phone, the map makes room for a %s panel at %i and a table of %i pixels',
  (windowState, top, table, hasTouch, bottom) => {
    expect(getAreaAbove({ windowState, top }, table, hasTouch)).toEqual({ bottom })
  },
)
