/*
 * Checks icons together with their panels in a browser, and the two placement functions with plain
 * numbers. The icon tests share one panel manager, so everything is destroyed after each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { keepInside } from './MovablePanel'
import OnScreenWidgetIcon from './OnScreenWidgetIcon'
import { boxNextToIcon } from './OnScreenWidgetPanel'
import PanelManager from './PanelManager'
import freshPage, { makeMapElement } from './testPage'
import { makeTestWidget } from './testWidgets.fixture'

const panelManager = PanelManager.getInstance()
const { widgetManager } = panelManager

beforeEach(() => {
  freshPage().append(makeMapElement())
  vi.spyOn(console, 'info').mockImplementation(() => {})
})
afterEach(() => {
  panelManager.destroyAllPanels()
  widgetManager.destroyAllWidgets()
  vi.restoreAllMocks()
})

/**
 * The icons share a gid, so opening one closes the panels of the other. The position has no
 * height, so the panel falls back to 410.
 */
function makeIcon(id: string, width: number): OnScreenWidgetIcon {
  const position = { left: 7, top: 7, width, relativeTo: 'map' as const }
  const widgetConfig = makeTestWidget(id, {
    gid: 'widgetOnScreen',
    isOnScreen: true,
    position,
    panel: { uri: 'kesto/OnScreenWidgetPanel', position },
  })
  return new OnScreenWidgetIcon({ widgetConfig, configId: id, panelManager, widgetManager }).placeAt(
    kestoConfig.mapId,
  )
}

test('if two icons are clicked in quick succession, only the last one opens its panel', async () => {
  const [a, b] = [makeIcon('a', 300), makeIcon('b', 300)]
  a.onClick()
  // This happens while the first panel is still loading. That panel is still created, but closed
  // as soon as it arrives.
  b.onClick()
  await expect.poll(() => [a.panel?.state, b.panel?.state]).toEqual(['closed', 'active'])
  expect([a.state, b.state]).toEqual(['closed', 'opened'])
})

test("a panel can't be made smaller than it was at first, even if it was narrow", async () => {
  const icon = makeIcon('a', 300)
  icon.onClick()
  await expect.poll(() => icon.panel?.state).toBe('active')
  const { domNode } = icon.panel!
  domNode.querySelector<HTMLElement>('.toolkit-resize-handle')!.focus()
  await userEvent.keyboard('{ArrowRight}')
  expect(domNode.offsetWidth).toBe(320)
  // The first press goes back from 320 to 300, and the second is stopped by the minimum width,
  // which comes from the configured 300.
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}')
  expect(domNode.offsetWidth).toBe(300)
})

const size = { w: 400, h: 410 }

// The tops follow from the icon's corner: 7 + 43 = 50 below it, and 600 - 410 - 43 = 147 above it.
// In the last case, 420 - 410 - 43 = -33 becomes 0. On the narrow map, 300 - 400 = -100 becomes 0
// as well.
test.each([
  ['below an icon in the upper half', { l: 7, t: 7 }, { w: 1000, h: 800 }, { left: 7, top: 50 }],
  ['above an icon in the lower half', { l: 7, t: 600 }, { w: 1000, h: 800 }, { left: 7, top: 147 }],
  [
    'at the top if there is no room above or below the icon',
    { l: 7, t: 300 },
    { w: 1000, h: 500 },
    { left: 7, top: 5 },
  ],
  ['to the left of an icon at the right edge', { l: 950, t: 7 }, { w: 1000, h: 800 }, { left: 550, top: 50 }],
  ['at the left edge of a narrow map', { l: 300, t: 7 }, { w: 620, h: 800 }, { left: 0, top: 50 }],
  ['no higher than the top edge of the map', { l: 7, t: 420 }, { w: 1000, h: 800 }, { left: 7, top: 0 }],
])('a panel opens %s', (_, iconCorner, containerSize, expected) => {
  expect(boxNextToIcon({ ...size, ...iconCorner }, containerSize)).toEqual({
    ...expected,
    width: 400,
    height: 410,
  })
})

test("on a right-to-left page, a panel's right edge lines up with its icon", () => {
  // The corner is mirrored to 1000 - 7 = 993, and the width of 400 is then taken off.
  expect(boxNextToIcon({ ...size, l: 7, t: 7 }, { w: 1000, h: 800 }, true)).toMatchObject({
    left: 593,
    top: 50,
  })
})

test('a panel that the user moved stays there, but moves inside if the page shrinks', () => {
  const box = { ...size, l: 900, t: 700 }
  expect(keepInside(box, { w: 1300, h: 1110 })).toMatchObject({ left: 900, top: 700 })
  // The limits are 800 - 400 = 400 and 500 - 410 = 90.
  expect(keepInside(box, { w: 800, h: 500 })).toMatchObject({ left: 800 - size.w, top: 500 - size.h })
  // A panel that the user pushed over the edge extends over the new edge by the same distance.
  expect(keepInside(box, { w: 800, h: 500 }, 100)).toMatchObject({ left: 900 - size.w })
  // A panel that already extends over the left edge isn't pulled back.
  expect(keepInside({ ...box, l: -100 }, { w: 800, h: 500 })).toMatchObject({ left: -100 })
})
