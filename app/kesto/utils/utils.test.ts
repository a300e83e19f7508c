import { isHostedService } from 'corvane/layers/textLiteral'
import { afterEach, expect, test } from 'vitest'
import type { AppConfig } from '../AppConfig'
import { getPositionStyle, mixinAppConfigPosition } from './position'
import { isEqual, reCreateObject } from './values'

afterEach(() => {
  globalThis.isRTL = false
})

test('a position becomes a style, mirrored on right-to-left pages', () => {
  const position = { left: 10, width: '50%' }
  expect(getPositionStyle(position)).toMatchObject({
    left: '10px',
    right: 'auto',
    width: '50%',
    padding: '0',
    zIndex: 'auto',
  })
  globalThis.isRTL = true
  expect(getPositionStyle(position)).toMatchObject({ right: '10px', left: 'auto', width: '50%' })
  expect(getPositionStyle({ left: 1, right: 2, paddingLeft: 3 })).toMatchObject({
    left: '2px',
    right: '1px',
    paddingRight: '3px',
  })
  expect(getPositionStyle(null)).toEqual({})
})

const circular: Record<string, unknown> = {}
circular['self'] = circular
const otherCircular: Record<string, unknown> = {}
otherCircular['self'] = otherCircular

test.each([
  [Number.NaN, Number.NaN, true],
  [null, undefined, false],
  [undefined, undefined, true],
  [1, 2, false],
  [1, {}, false],
  [{ a: Number.NaN, b: 1 }, { a: Number.NaN, b: 2 }, false],
  [{ a: [1, { b: null }] }, { a: [1, { b: null }] }, true],
  [{ a: 1 }, { a: 1, b: undefined }, false],
  [[1], { 0: 1 }, true],
  [new Date(5), new Date(5), true],
  [circular, circular, true],
  [circular, otherCircular, false],
])('%o and %o are equal: %s', (a, b, equal) => {
  expect(isEqual(a, b)).toBe(equal)
})

test('a copy shares no records with its original, and keeps functions and dates as they are', () => {
  const handler = () => {}
  const date = new Date()
  const original = { list: [{ a: null }], handler, date }
  const copy = reCreateObject(original)
  expect(copy).toEqual(original)
  expect(copy.list[0]).not.toBe(original.list[0])
  expect(copy.handler).toBe(handler)
  expect(copy.date).toBe(date)
})

test('another layout moves widgets, groups, the map, and the pool in a copy of the configuration', () => {
  const config = {
    map: { itemId: 'x', position: { left: 0 } },
    widgetOnScreen: {
      widgets: [
        { id: '1', uri: 'widgets/A/Widget', position: { left: 1 } },
        { id: '2', position: { left: 2 } },
      ],
      groups: [
        { id: 'g', label: 'Tools', widgets: [], panel: { uri: 'p', position: { left: 3 } } },
        { id: 'h', widgets: [], panel: { uri: 'p', position: { left: 5 } } },
      ],
    },
    widgetPool: { panel: { uri: 'q', position: { left: 4 } } },
  } satisfies AppConfig
  const moved = mixinAppConfigPosition(config, {
    widgetOnScreen: {
      widgets: {
        'widgets/A/Widget': { position: { right: 9 } },
        ph_1: { position: { top: 8, relativeTo: 'browser' } },
      },
      groups: { Tools: { panel: { position: { bottom: 7 } } }, g_1: { panel: {} } },
    },
    widgetPool: { panel: {} },
    map: { position: { top: 40 } },
  })
  expect(moved.widgetOnScreen.widgets!.map((widget) => widget.position)).toEqual([
    { right: 9, relativeTo: 'map' },
    { top: 8, relativeTo: 'browser' },
  ])
  expect(moved.widgetOnScreen.groups![0]!.panel).toEqual({
    uri: 'p',
    position: { bottom: 7, relativeTo: 'map' },
  })
  // A group without a position in the layout stays where it is.
  expect(moved.widgetOnScreen.groups![1]!.panel!.position).toEqual({ left: 5 })
  expect(moved.map).toEqual({ itemId: 'x', position: { top: 40 } })
  expect(moved.widgetPool.panel!.position).toBeUndefined()
  expect(config.widgetOnScreen.widgets[0]!.position).toEqual({ left: 1 })
})

test.each([
  ['https://x.org/city/server/rest/services/Parks/FeatureServer/0', true],
  ['x.org/city/server/rest/services/Parks/FeatureServer/0', true],
  ['//x.org/city/server/rest/services', true],
  ['/city/server/rest/services/Parks/FeatureServer/0', true],
  ['https://x.org/server/rest/services/Parks/FeatureServer/0', false],
  ['/server/rest/services/Parks/FeatureServer/0', false],
])('%s is a hosted service: %s', (url, isHosted) => {
  expect(isHostedService(url)).toBe(isHosted)
})
