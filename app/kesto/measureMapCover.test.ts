import { expect, it } from 'vitest'
import measureMapCover from './measureMapCover'

const box = (left: number, top: number, width: number, height: number) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
})
const phone = box(0, 48, 390, 732)
const tablet = box(0, 48, 1024, 720)

it.each([
  ['a panel in the lower half of a phone covers the bottom', phone, [box(0, 390, 390, 390)], { bottom: 390 }],
  [
    'a panel in the right half of a phone in landscape covers the right',
    box(0, 48, 780, 342),
    [box(390, 0, 390, 390)],
    { right: 390 },
  ],
  [
    'a panel above a dock covers the side, and the dock covers the bottom',
    box(0, 0, 667, 300),
    [box(334, 0, 333, 198), box(0, 198, 667, 102)],
    { right: 333, bottom: 102 },
  ],
  ['a tall floating panel near an edge covers that edge', tablet, [box(654, 58, 360, 680)], { right: 370 }],
  [
    'panels on both sides cover both sides',
    tablet,
    [box(0, 48, 300, 720), box(724, 48, 300, 720)],
    { left: 300, right: 300 },
  ],
  ['a small panel covers no edge', tablet, [box(100, 100, 400, 410)], {}],
  ['a panel over the whole map is ignored', phone, [box(0, 0, 390, 780)], {}],
  ['a panel next to the map is ignored', tablet, [box(1024, 48, 360, 720)], {}],
])('%s', (_, map, panels, expected) => {
  expect(measureMapCover(map, panels)).toEqual({ left: 0, top: 0, right: 0, bottom: 0, ...expected })
})

it.each([
  ['a wide feature moves below it', box(200, 300, 700, 100), { top: 410 }],
  ['a tall feature moves next to it', box(350, 100, 100, 500), { left: 410 }],
  ['a feature next to it stays there', box(600, 100, 100, 500), {}],
  ['a feature moves next to it if there is hardly more room below', box(200, 300, 400, 200), { left: 410 }],
])('the map keeps features clear of a small panel in a corner: %s', (_, feature, expected) => {
  const map = box(0, 0, 1024, 768)
  expect(measureMapCover(map, [box(10, 50, 400, 360)], feature)).toEqual({
    left: 0,
    top: 0,
    right: 0,
    bottom: 0,
    ...expected,
  })
})
