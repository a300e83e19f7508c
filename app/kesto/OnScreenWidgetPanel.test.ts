import { expect, test } from 'vitest'
import { keepInside, placeBeside } from './OnScreenWidgetPanel'

const size = { w: 400, h: 410 }

test.each([
  ['under an icon in the upper half', { l: 7, t: 7 }, { w: 1000, h: 800 }, { left: 7, top: 50 }],
  ['above one in the lower half', { l: 7, t: 600 }, { w: 1000, h: 800 }, { left: 7, top: 147 }],
  ['at the top where no side has room', { l: 7, t: 300 }, { w: 1000, h: 500 }, { left: 7, top: 5 }],
  ['to the left of one at the right edge', { l: 950, t: 7 }, { w: 1000, h: 800 }, { left: 550, top: 50 }],
  ['at the edge of a narrow map', { l: 300, t: 7 }, { w: 620, h: 800 }, { left: 0, top: 50 }],
  ['not beyond the upper edge', { l: 7, t: 420 }, { w: 1000, h: 800 }, { left: 7, top: 0 }],
])('a panel stands %s', (_, corner, room, place) => {
  expect(placeBeside({ ...size, ...corner }, room)).toEqual({ ...place, width: 400, height: 410 })
})

test('on a right-to-left page its right edge stands at the icon', () => {
  expect(placeBeside({ ...size, l: 7, t: 7 }, { w: 1000, h: 800 }, true)).toMatchObject({
    left: 593,
    top: 50,
  })
})

test('a panel that the user moved stays, and within reach when the page shrinks', () => {
  const box = { ...size, l: 900, t: 700 }
  expect(keepInside(box, { w: 1200, h: 900 })).toMatchObject({ left: 900, top: 700 })
  expect(keepInside(box, { w: 800, h: 500 })).toMatchObject({ left: 700, top: 465 })
})
