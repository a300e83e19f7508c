import type { ConfigElement, GroupElement, Position } from 'kesto/AppConfig'
import PanelManager from 'kesto/PanelManager'
import freshPage, { makeMapElement, setDirection } from 'kesto/testPage'
import { makeTestWidget } from 'kesto/testWidgets.fixture'
import topic from 'toolkit/topic'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type LDockablePanel from '../../../ZavazidOduTheme/panels/LDockablePanel/Panel'
import type DockablePanel from './Panel'

const manager = PanelManager.getInstance()
const moves: Position[] = []
topic.subscribe('changeMapPosition', (position: Position) => void moves.push(position))
let layout: HTMLElement

beforeEach(() => {
  layout = freshPage({ width: 1000, height: 700 })
  layout.append(makeMapElement(50))
  vi.spyOn(console, 'info').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  manager.destroyAllPanels()
  manager.widgetManager.destroyAllWidgets()
  appInfo.isRunInMobile = false
  setDirection('ltr')
  vi.restoreAllMocks()
  moves.length = 0
})

function groupOf(count: number): GroupElement {
  const widgets = Array.from({ length: count }, (_, index) => makeTestWidget(`w${index + 1}`, { gid: 'g' }))
  return { id: 'g', gid: 'g', label: 'Tools', widgets }
}

function show(element: ConfigElement, uri: string, position: Position, options = {}) {
  return manager.showPanel({ ...element, panel: { uri: `themes/${uri}/Panel`, position, options } })
}

const showDockable = (
  count: number,
  options: object,
  position: Position = { width: 300, top: 0, bottom: 0 },
) => show(groupOf(count), 'FoldableTheme/panels/DockablePanel', position, options) as Promise<DockablePanel>

const lastMove = () => moves.at(-1)
function leftOf({ domNode }: { domNode: HTMLElement }) {
  for (const animation of domNode.getAnimations()) animation.finish()
  return domNode.offsetLeft
}

test('three of five widgets are visible, and the arrows page only as far as the ends', async () => {
  const panel = await showDockable(
    5,
    { region: 'left' },
    { width: 300, top: 0, bottom: 0, relativeTo: 'map' },
  )
  const [previous, next] = ['.pre', '.next'].map((name) => panel.domNode.querySelector<HTMLElement>(name)!)
  const shown = () => panel.frames.filter((frame) => !frame.domNode.hidden).map((frame) => frame.widget?.id)
  const dimmed = () => [previous, next].map((arrow) => getComputedStyle(arrow!).opacity === '0.4')
  await expect.poll(shown).toEqual(['w1', 'w2', 'w3'])
  expect(dimmed()).toEqual([true, false])
  previous!.click()
  for (let i = 0; i < 4; i++) next!.click()
  await expect.poll(shown).toEqual(['w3', 'w4', 'w5'])
  expect(dimmed()).toEqual([false, true])
  // The panel is next to the map, and starts at its top edge. Three widgets share 650 pixels, less padding and gaps.
  expect([panel.domNode.parentElement, panel.domNode.offsetTop]).toEqual([layout, 50])
  expect(panel.frames.at(-1)!.domNode.offsetHeight).toBe((650 - 25 - 40 - 3 * 15) / 3)
})

test('the map makes room while the panel is open', async () => {
  const panel = await showDockable(2, { region: 'left' })
  const bar = panel.domNode.querySelector<HTMLElement>('.bar')!
  expect([leftOf(panel), lastMove()]).toEqual([0, { left: 300 }])
  bar.click()
  expect([panel.windowState, leftOf(panel), lastMove()]).toEqual(['minimized', -300, { left: 0 }])
  expect(panel.containerNode.inert).toBe(true)
  bar.click()
  expect([panel.windowState, leftOf(panel), lastMove()]).toEqual(['normal', 0, { left: 300 }])
  // The change of the layout has reset the map's position.
  topic.publish('appConfigChanged', manager.widgetManager.appConfig!, 'layoutChange')
  expect(lastMove()).toEqual({ left: 300 })
  await manager.closePanel(panel)
  expect(lastMove()).toEqual({ left: 0 })
  moves.length = 0
  topic.publish('appConfigChanged', manager.widgetManager.appConfig!, 'layoutChange')
  expect(moves).toEqual([])
})

test('the panel slides even if the map makes no room, and is mirrored on right-to-left pages', async () => {
  setDirection('rtl')
  const panel = await showDockable(2, { region: 'left', resizeMap: false })
  expect(leftOf(panel)).toBe(700)
  panel.domNode.querySelector<HTMLElement>('.bar')!.click()
  expect([leftOf(panel), moves]).toEqual([1000, []])
})

test('on a phone, the panel takes the lower half of the page, or a side in landscape', async () => {
  appInfo.isRunInMobile = true
  layout.style.width = '390px'
  const panel = await showDockable(2, { region: 'left' })
  const getBox = () => {
    const { offsetTop, offsetWidth, offsetHeight } = panel.domNode
    return [leftOf(panel), offsetTop, offsetWidth, offsetHeight]
  }
  expect([getBox(), lastMove()]).toEqual([[0, 350, 390, 350], { bottom: 350 }])
  layout.style.width = '1000px'
  window.dispatchEvent(new Event('resize'))
  expect([getBox(), moves.slice(-2)]).toEqual([
    [0, 0, 300, 700],
    [{ bottom: 0 }, { left: 300 }],
  ])
})

const showLeading = (element: ConfigElement, width: number) =>
  show(element, 'ZavazidOduTheme/panels/LDockablePanel', {
    width,
    top: 0,
    bottom: 0,
  }) as Promise<LDockablePanel>

test('on a phone, the leading panel takes most of the width, even if it was minimized during a rotation', async () => {
  appInfo.isRunInMobile = true
  layout.style.width = '375px'
  const panel = await showLeading(groupOf(2), 400)
  const rotateTo = (width: number) => {
    layout.style.width = `${width}px`
    window.dispatchEvent(new Event('resize'))
    return [leftOf(panel), panel.domNode.offsetWidth, lastMove()]
  }
  expect(rotateTo(375)).toEqual([0, 300, { left: 300 }])
  panel.domNode.querySelector<HTMLElement>('.bar')!.click()
  expect(rotateTo(1024)).toEqual([-400, 400, { left: 0 }])
  appInfo.isRunInMobile = false
  panel.domNode.querySelector<HTMLElement>('.bar')!.click()
  expect(rotateTo(450)).toEqual([0, 400, { left: 400 }])

  await expect.poll(() => panel.getWidgetById('w1')?.state).toBe('opened')
  await manager.closePanel(panel)
  expect([lastMove(), panel.getWidgetById('w1')!.state]).toEqual([{ left: 0 }, 'closed'])
  await manager.openPanel(panel)
  expect([lastMove(), panel.getWidgetById('w1')!.state]).toEqual([{ left: 400 }, 'opened'])
})

test('a group without widgets shows a tip, and a panel without a width starts minimized', async () => {
  const panel = await showLeading(groupOf(0), 0)
  expect(panel.containerNode.textContent!.trim()).toBe(panel.nls!['emptyDocablePanelTip']!.toString().trim())
  expect([panel.windowState, panel.domNode.querySelector('.bar')!.className]).toEqual([
    'minimized',
    'bar min',
  ])
})
