import PanelManager from 'kesto/PanelManager'
import freshPage, { makeMapElement, setDirection } from 'kesto/testPage'
import { makeTestWidget } from 'kesto/testWidgets.fixture'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import type Panel from './Panel'
import { getTilePosition } from './Panel'

const manager = PanelManager.getInstance()
let layout: HTMLElement

beforeEach(() => {
  layout = freshPage({ width: 1280, height: 768 })
  layout.append(makeMapElement())
  vi.spyOn(console, 'info').mockImplementation(() => {})
})
afterEach(() => {
  manager.destroyAllPanels()
  manager.widgetManager.destroyAllWidgets()
  appInfo.isRunInMobile = false
  setDirection('ltr')
  vi.restoreAllMocks()
})

const size = { width: 350, height: 480, margin: 10, top: 120 }

test.each([
  [1280, [10, 120], [370, 120], [730, 120], [20, 110], [380, 110]],
  [1000, [10, 120], [370, 120], [20, 110]],
  // A panel that is wider than the map has its own row.
  [320, [10, 120], [20, 110]],
])('on a map %i pixels wide, panels are arranged in rows', (width, ...positions) => {
  const tiles = positions.map((_, index) => getTilePosition({ ...size, index }, width))
  expect(tiles.map(({ left, top }) => [left, top])).toEqual(positions)
})

async function open(index = 0): Promise<Panel> {
  const uri = 'themes/LaunchpadTheme/panels/LaunchpadPanel/Panel'
  const position = { ...size, index, relativeTo: 'map' as const }
  const panel = { uri, position, options: { animationDuration: 0 } }
  return (await manager.showPanel(makeTestWidget(`w${index}`, { label: 'Trees', panel }))) as Panel
}

const boxOf = ({ domNode: { offsetLeft, offsetTop, offsetWidth, offsetHeight } }: Panel) => [
  offsetLeft,
  offsetTop,
  offsetWidth,
  offsetHeight,
]
const findNode = ({ domNode }: Panel, name: string) => domNode.querySelector<HTMLElement>(`.${name}`)!
const drag = (from: HTMLElement, x: number, y: number) =>
  userEvent.dragAndDrop(from, layout, {
    sourcePosition: { x: 5, y: 5 },
    targetPosition: { x, y },
    force: true,
    steps: 3,
  })
function resizePage(width: number, height = 768): void {
  Object.assign(layout.style, { width: `${width}px`, height: `${height}px` })
  appInfo.isRunInMobile = width < 600
  manager.onMapResize()
}

test('a panel can be dragged until a quarter of it is left on the map, and stays in view when the page shrinks', async () => {
  const panel = await open()
  await drag(findNode(panel, 'title-label'), 1279, 300)
  expect(boxOf(panel)[0]).toBe(Math.round(1280 - 350 / 4))
  resizePage(800, 500)
  expect(boxOf(panel)).toEqual([Math.round(800 - 350 / 4), 69, 350, 500 - 69 - 84])
})

test('a panel folds to a circle, which the user can move and open again', async () => {
  const panel = await open(1)
  findNode(panel, 'min-btn').focus()
  await userEvent.keyboard('{Enter}')
  expect([panel.windowState, boxOf(panel)]).toEqual(['minimized', [370, 120, 40, 40]])
  const icon = findNode(panel, 'widget-icon')
  expect(document.activeElement).toBe(icon)
  await drag(icon, 1270, 400)
  // Releasing the circle doesn't open it, and all of it stays visible.
  expect([panel.windowState, boxOf(panel)[0]]).toEqual(['minimized', 1240])
  await expect.poll(() => panel.moving).toBe(false)
  await userEvent.click(icon)
  expect([panel.windowState, boxOf(panel)[0], boxOf(panel)[2]]).toEqual(['normal', 930, 350])

  // A panel that was closed while folded reopens unfolded.
  manager.minimizePanel(panel)
  await manager.closePanel(panel)
  await manager.openPanel(panel)
  expect([panel.windowState, boxOf(panel)[2]]).toEqual(['normal', 350])
})

test('on a phone, a panel takes the lower half or the whole page, and keeps its position for the desktop', async () => {
  const panel = await open(1)
  resizePage(390, 800)
  // The bar at the bottom stays accessible.
  expect(boxOf(panel)).toEqual([0, 400, 390, 340])
  expect([panel.resizeHandle!.domNode.hidden, panel.moveable]).toEqual([true, undefined])
  findNode(panel, 'max-btn').click()
  expect(boxOf(panel)).toEqual([0, 0, 390, 740])
  resizePage(1280)
  expect([panel.windowState, boxOf(panel)]).toEqual(['normal', [370, 120, 350, 480]])
  expect(findNode(panel, 'max-btn').offsetWidth).toBe(0)
})

test('the corner can’t make a panel smaller than it was at first, and right-to-left pages are mirrored', async () => {
  setDirection('rtl')
  const panel = await open()
  expect(boxOf(panel)).toEqual([1280 - 10 - 350, 120, 350, 480])
  findNode(panel, 'toolkit-resize-handle').focus()
  await userEvent.keyboard('{ArrowLeft}')
  expect(boxOf(panel)).toEqual([1280 - 10 - 370, 120, 370, 480])
  await userEvent.keyboard('{ArrowRight}{ArrowRight}{ArrowUp}')
  expect(boxOf(panel)).toEqual([1280 - 10 - 350, 120, 350, 480])
})
