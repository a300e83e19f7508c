import type { ConfigElement, GroupElement, Position } from 'kesto/AppConfig'
import PanelManager from 'kesto/PanelManager'
import freshPage, { makeMapElement } from 'kesto/testPage'
import { hookCalls, makeTestWidget } from 'kesto/testWidgets.fixture'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type FoldablePanel from './Panel'

const manager = PanelManager.getInstance()
let map: HTMLElement

beforeEach(() => {
  map = makeMapElement(50)
  freshPage({ width: 1000, height: 700 }).append(map)
  vi.spyOn(console, 'info').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  manager.destroyAllPanels()
  manager.widgetManager.destroyAllWidgets()
  appInfo.isRunInMobile = false
  document.documentElement.classList.remove('kesto-ismobile')
  hookCalls.length = 0
  vi.restoreAllMocks()
})

const group: GroupElement = {
  id: 'g',
  gid: 'g',
  label: 'Three <i>tools</i>',
  widgets: ['a', 'b', 'c'].map((id) => makeTestWidget(id, { gid: 'g', label: `Tool ${id}` })),
}

async function show(element: ConfigElement, position: Position = {}, theme = 'FoldableTheme') {
  const uri = `themes/${theme}/panels/FoldablePanel/Panel`
  const fullPosition = {
    top: 10,
    right: 10,
    bottom: 5,
    zIndex: 5,
    relativeTo: 'map',
    ...position,
  } as Position
  const panel = await manager.showPanel({
    ...element,
    panel: { uri, position: fullPosition, options: { animationDuration: 0 } },
  })
  const count = element.widgets?.length ?? 1
  await expect.poll(() => panel.frames.filter((frame) => frame.widget).length).toBe(count)
  return panel as FoldablePanel
}

function boxOf(node: HTMLElement) {
  for (const animation of node.getAnimations()) animation.finish()
  return [node.offsetLeft, node.offsetTop, node.offsetWidth, node.offsetHeight]
}
const button = (panel: FoldablePanel, name: string) =>
  panel.domNode.querySelector<HTMLButtonElement>(`.title button[title="${name}"]`)!

test('unfolded frames share the height that folded ones leave, and the last one can’t be folded', async () => {
  const panel = await show(group)
  // The frames have 600 pixels: the map's 650, less 15 for its edges and 35 for the title.
  const heights = () => panel.frames.map((frame) => Number.parseFloat(frame.domNode.style.height))
  const locked = () => panel.frames.map((frame) => frame.domNode.querySelector('button')!.disabled)
  const titles = panel.frames.map((frame) => frame.domNode.querySelector<HTMLElement>('.title')!)
  expect(heights()).toEqual([200, 200, 200])
  titles[0]!.querySelector('button')!.click()
  expect([heights(), locked()]).toEqual([
    [30, 285, 285],
    [false, false, false],
  ])
  expect(panel.frames.map((frame) => frame.widget!.windowState)).toEqual(['minimized', 'normal', 'normal'])
  titles[1]!.click()
  titles[2]!.click()
  expect([heights(), locked()]).toEqual([
    [30, 30, 540],
    [false, false, true],
  ])
  titles[0]!.click()
  expect([heights(), locked()]).toEqual([
    [285, 30, 285],
    [false, false, false],
  ])
  expect(panel.titleLabelNode.textContent).toBe('Three tools')
})

test('on a desktop, the panel folds to its title bar, stays on top, and reopens unfolded', async () => {
  const panel = await show(makeTestWidget('a', { label: 'One' }))
  expect(boxOf(panel.domNode)).toEqual([630, 10, 360, 635])
  expect([button(panel, 'Maximize').hidden, panel.domNode.style.zIndex]).toEqual([true, '101'])
  panel.titleNode.click()
  expect([panel.windowState, panel.folded, ...boxOf(panel.domNode)]).toEqual([
    'minimized',
    true,
    630,
    10,
    360,
    35,
  ])
  expect(panel.domNode.style.borderRadius).toBe('4px 4px 0px 0px')
  expect(panel.containerNode.inert).toBe(true)
  button(panel, 'Expand').click()
  window.dispatchEvent(new Event('resize'))
  expect([panel.windowState, panel.folded, panel.domNode.style.zIndex]).toEqual(['normal', false, '101'])

  button(panel, 'Close').click()
  expect([panel.state, panel.getWidgetById('a')!.state]).toEqual(['closed', 'closed'])
  map.style.height = '400px'
  await manager.openPanel(panel)
  expect([panel.getWidgetById('a')!.state, panel.domNode.offsetHeight]).toEqual(['opened', 385])
  panel.reloadWidget(makeTestWidget('a', { label: 'Another' }))
  expect(panel.titleLabelNode.textContent).toBe('Another')
})

test('on a phone, the fold button shows the right state after any sequence of folding and maximizing', async () => {
  appInfo.isRunInMobile = true
  freshPage({ width: 400, height: 800 }).append(map)
  const panel = await show(makeTestWidget('a'))
  expect(boxOf(panel.domNode)).toEqual([0, 400, 400, 400])
  const steps = ['Collapse', 'Maximize', 'Collapse', 'Expand', 'Maximize', 'Restore'].map((name) => {
    button(panel, name).click()
    return [panel.windowState, boxOf(panel.domNode)[3], panel.foldableNode!.classList.contains('folded')]
  })
  expect(steps).toEqual([
    ['minimized', 35, true],
    ['maximized', 800, false],
    ['minimized', 35, true],
    ['normal', 400, false],
    ['maximized', 800, false],
    ['normal', 400, false],
  ])
})

test('a panel beside the map fills the strip, and shows labels as sanitized HTML', async () => {
  const panel = await show(
    { ...group, label: 'A <b>bold</b><img src=x onerror=alert(1)>' },
    {},
    'PlateauTheme',
  )
  expect(panel.domNode.parentElement!.id).toBe(kestoConfig.layoutId)
  expect(boxOf(panel.domNode)).toEqual([640, 60, 360, 635])
  expect(panel.titleLabelNode.innerHTML).toBe('A <b>bold</b><img src="x">')
  const title = panel.frames[0]!.domNode.querySelector<HTMLElement>('.title')!
  title.click()
  expect(title.classList.contains('corvaneCTBorderBottom')).toBe(true)
  title.click()
  expect(title.classList.contains('corvaneCTBorderBottom')).toBe(false)
})
