import { expect, it } from 'vitest'
import coverOfMap from './coverOfMap'

const box = (left: number, top: number, width: number, height: number) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
})
const phone = box(0, 48, 390, 732)
const tablet = box(0, 48, 1024, 720)

it.each([
  ['the lower half of a phone', phone, [box(0, 390, 390, 390)], { bottom: 390 }],
  ['the side of a phone on its side', box(0, 48, 780, 342), [box(390, 0, 390, 390)], { right: 390 }],
  [
    'the side of one above a dock',
    box(0, 0, 667, 300),
    [box(334, 0, 333, 198), box(0, 198, 667, 102)],
    { right: 333, bottom: 102 },
  ],
  ['a floating panel with a rim around it', tablet, [box(654, 58, 360, 680)], { right: 370 }],
  ['panels at both sides', tablet, [box(0, 48, 300, 720), box(724, 48, 300, 720)], { left: 300, right: 300 }],
  ['a small panel', tablet, [box(100, 100, 400, 410)], {}],
  ['a panel over everything', phone, [box(0, 0, 390, 780)], {}],
  ['a panel beside the map', tablet, [box(1024, 48, 360, 720)], {}],
])('%s', (_, map, panels, expected) => {
  expect(coverOfMap(map, panels)).toEqual({ left: 0, top: 0, right: 0, bottom: 0, ...expected })
})

it.each([
  ['a long way from west to east', box(200, 300, 700, 100), { top: 410 }],
  ['a high one', box(350, 100, 100, 500), { left: 410 }],
  ['one that lies beside it', box(600, 100, 100, 500), {}],
  ['one for which the strip below has hardly more room', box(200, 300, 400, 200), { left: 410 }],
])('the map avoids a small panel in a corner to show %s', (_, shown, expected) => {
  const map = box(0, 0, 1024, 768)
  expect(coverOfMap(map, [box(10, 50, 400, 360)], shown)).toEqual({
    left: 0,
    top: 0,
    right: 0,
    bottom: 0,
    ...expected,
  })
})
